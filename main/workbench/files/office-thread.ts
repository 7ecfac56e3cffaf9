import { Worker } from "node:worker_threads";
import type { OfficeExtension } from "@zundra/gateway/office-preview";
import type { OfficePreview } from "@zundra/gateway/office-preview/office-preview";
import { withLimits } from "@zundra/system/limits";
import script from "./office-reader.ts?script";

const patienceMs = 15_000;

/** Reads an office file beside the main process. The bytes are copied. */
export async function readOfficeInThread(
  bytes: Uint8Array,
  extension: OfficeExtension,
): Promise<OfficePreview> {
  const thread = new Worker(script, {
    eval: true,
    resourceLimits: { maxOldGenerationSizeMb: 512 },
  });
  try {
    return await withLimits({ timeoutMs: patienceMs }, () => {
      const answer = new Promise<OfficePreview>((resolve, reject) => {
        thread.once("message", (message: { preview?: OfficePreview; error?: string }) => {
          if (message.preview) resolve(message.preview);
          else reject(new Error(message.error));
        });
        thread.once("error", reject);
      });
      thread.postMessage({ bytes, extension }, []);
      return answer;
    });
  } finally {
    await thread.terminate();
  }
}
