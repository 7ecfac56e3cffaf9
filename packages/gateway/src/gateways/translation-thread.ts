import { translate, type TranslationOrder } from "./translate.ts";

export interface ThreadOrder {
  id: number;
  /** A request comes piece by piece, and then what is to be done with it; nothing when it broke off. */
  piece?: Uint8Array;
  order?: TranslationOrder | undefined;
}

// The build makes one script of this module, to run in a thread, and a script can't import this.
const { parentPort } = process.getBuiltinModule("node:worker_threads");
const requests = new Map<number, Uint8Array[]>();

parentPort?.on("message", ({ id, piece, order }: ThreadOrder) => {
  const pieces = requests.get(id) ?? [];
  if (piece) requests.set(id, [...pieces, piece]);
  else requests.delete(id);
  if (order) answer(id, order, Buffer.concat(pieces));
});

function answer(id: number, order: TranslationOrder, request: Buffer): void {
  try {
    const translation = translate(order, request);
    const { buffer, length } = translation.json;
    // A small one lies in a buffer with others, which stays here.
    parentPort?.postMessage({ id, translation }, buffer.byteLength === length ? [buffer] : []);
  } catch (error) {
    parentPort?.postMessage({ id, error }, []);
  }
}
