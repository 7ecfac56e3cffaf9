import type { OfficeExtension } from "@zundra/gateway/office-preview";
import type { OfficePreview } from "@zundra/gateway/office-preview/office-preview";
import { askThread } from "@zundra/system/ask-thread";
import script from "./office-reader.ts?script";

/** Reads an office file beside the main process. The bytes are copied. */
export async function readOfficeInThread(
  bytes: Uint8Array,
  extension: OfficeExtension,
): Promise<OfficePreview> {
  const { preview, error } = await askThread<{ preview?: OfficePreview; error?: string }>(
    script,
    { bytes, extension },
    { timeoutMs: 15_000, memoryMb: 512 },
  );
  if (!preview) throw new Error(error);
  return preview;
}
