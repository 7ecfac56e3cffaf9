import { MediaInputError } from "../media-input-error.ts";
import { decodePage } from "../page-title.ts";
import { documentText } from "./document-text.ts";
import { readPageContent } from "./page-content.ts";
import type { ReadingOrder } from "./reading-threads.ts";
import { readXmlContent } from "./xml-content.ts";

// The build makes one script of this module, to run in a thread, and a script can't import these.
const { parentPort } = process.getBuiltinModule("node:worker_threads");
const { inflateRawSync } = process.getBuiltinModule("node:zlib");

const inflate = (data: Uint8Array, size: number) =>
  inflateRawSync(data, { maxOutputLength: Math.max(1, size) });

function read(order: ReadingOrder): unknown {
  if (order.kind === "page") {
    const text = decodePage(order.bytes, order.type);
    return readXmlContent(text, order.address) ?? readPageContent(text, order.address);
  }
  return documentText(order, inflate);
}

const reasonOf = (error: unknown) =>
  error instanceof MediaInputError ? error.message : "This is damaged, and can't be read.";

/** Reads what strangers wrote, one thing after the other. */
parentPort?.on("message", (order: ReadingOrder) => {
  void Promise.resolve()
    .then(() => read(order))
    .then(
      (found) => parentPort?.postMessage({ found }, []),
      (error: unknown) => parentPort?.postMessage({ error: reasonOf(error) }, []),
    );
});
