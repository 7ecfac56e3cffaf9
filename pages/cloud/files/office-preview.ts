import type { OfficePreview } from "@zundra/gateway/office-preview/office-preview";
import type { OfficeReply, OfficeRequest } from "../../sandboxes/office-preview-worker.ts";

const longestWait = 7000;

const unavailable = () => new Error("Office preview unavailable");

/** What an office document says, read beside the page: some are made to take long. */
export async function renderOfficePreview(
  bytes: ArrayBuffer,
  ext: string,
  signal: AbortSignal,
): Promise<OfficePreview> {
  signal.throwIfAborted();
  const worker = new Worker(new URL("assets/office-preview-worker.js", document.baseURI));
  const ending = new AbortController();
  const once = { signal: ending.signal };
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    return await new Promise((resolve, reject) => {
      timer = setTimeout(() => reject(unavailable()), longestWait);
      worker.addEventListener("error", () => reject(unavailable()), once);
      worker.addEventListener(
        "message",
        ({ data }: MessageEvent<OfficeReply>) =>
          data.ok ? resolve(data.value) : reject(unavailable()),
        once,
      );
      signal.addEventListener("abort", () => reject(signal.reason as Error), once);
      worker.postMessage({ bytes, ext } satisfies OfficeRequest, [bytes]);
    });
  } finally {
    clearTimeout(timer);
    ending.abort();
    worker.terminate();
  }
}
