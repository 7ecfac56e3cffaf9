import { type OfficeExtension, readOfficeFile } from "@zundra/gateway/office-preview";

interface Order {
  bytes: Uint8Array;
  extension: OfficeExtension;
}

// The build makes one script of this module, to run in a thread, and a script can't import these.
const { parentPort } = process.getBuiltinModule("node:worker_threads");
const { inflateRawSync } = process.getBuiltinModule("node:zlib");

const inflate = (data: Uint8Array, size: number) =>
  inflateRawSync(data, { maxOutputLength: Math.max(1, size) });

async function answer({ bytes, extension }: Order): Promise<object> {
  try {
    return { preview: await readOfficeFile(bytes, extension, inflate) };
  } catch (error) {
    return { error: String(error) };
  }
}

/** Reads one file in a thread of its own, which then ends. */
parentPort?.once("message", (order: Order) => {
  void answer(order).then((result) => parentPort?.postMessage(result, []));
});
