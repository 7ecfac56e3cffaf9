import { isOfficeExtension, readOfficeFile } from "@zundra/gateway/office-preview";
import type { Unpacker } from "@zundra/gateway/office-preview/archive";
import type { OfficePreview } from "@zundra/gateway/office-preview/office-preview";

/** What a page sends: once, since an answer doesn't say to what it belongs. */
export interface OfficeRequest {
  /** Handed over, and not copied. */
  bytes: ArrayBuffer;
  /** With its dot: ".docx". */
  ext: string;
}

export type OfficeReply = { ok: true; value: OfficePreview } | { ok: false };

async function* inflateInPieces(data: Uint8Array): AsyncIterable<Uint8Array> {
  const packed = new Blob([data as BlobPart]).stream();
  const reader = packed.pipeThrough(new DecompressionStream("deflate-raw")).getReader();
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return;
      yield value;
    }
  } finally {
    void reader.cancel().catch(() => undefined);
  }
}

async function inflate(data: Uint8Array, size: number): Promise<Uint8Array> {
  const content = new Uint8Array(size);
  let length = 0;
  for await (const piece of inflateInPieces(data)) {
    if (length + piece.length > size) throw new Error("Office decompression limit");
    content.set(piece, length);
    length += piece.length;
  }
  return content.subarray(0, length);
}

const unpacker: Unpacker = { inflate, inflateInPieces };

async function answer({ bytes, ext }: OfficeRequest): Promise<OfficeReply> {
  try {
    if (!isOfficeExtension(ext)) return { ok: false };
    return { ok: true, value: await readOfficeFile(new Uint8Array(bytes), ext, unpacker) };
  } catch {
    return { ok: false };
  }
}

addEventListener("message", ({ data }: MessageEvent<OfficeRequest>) => {
  void answer(data).then((reply) => postMessage(reply));
});
