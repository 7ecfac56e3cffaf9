import { type OfficeExtension, readOfficeFile } from "@zundra/gateway/office-preview";
import type { Unpacker } from "@zundra/gateway/office-preview/archive";

interface Order {
  bytes: Uint8Array;
  extension: OfficeExtension;
}

// The build makes one script of this module, to run in a thread, and a script can't import these.
const { parentPort } = process.getBuiltinModule("node:worker_threads");
const { createInflateRaw, inflateRawSync } = process.getBuiltinModule("node:zlib");
const { Readable } = process.getBuiltinModule("node:stream");

const unpacker: Unpacker = {
  inflate: (data, size) => inflateRawSync(data, { maxOutputLength: Math.max(1, size) }),
  inflateInPieces: (data) =>
    Readable.from([data]).compose(createInflateRaw({ chunkSize: 128 * 1024 })),
};

async function answer({ bytes, extension }: Order): Promise<object> {
  try {
    return { preview: await readOfficeFile(bytes, extension, unpacker) };
  } catch (error) {
    return { error: String(error) };
  }
}

/** Reads one file in a thread of its own, which then ends. */
parentPort?.once("message", (order: Order) => {
  void answer(order).then((result) => parentPort?.postMessage(result, []));
});
