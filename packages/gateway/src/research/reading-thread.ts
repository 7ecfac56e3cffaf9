import { parentPort } from "node:worker_threads";
import { decodePage } from "../page-title.ts";
import { documentText } from "./document-text.ts";
import { readPageContent } from "./page-content.ts";
import type { ReadingOrder } from "./reading-threads.ts";

function read(order: ReadingOrder): unknown {
  if (order.kind === "page") {
    const html = decodePage(order.bytes, order.type);
    return readPageContent(html, order.address);
  }
  return documentText(order.bytes, order.extension, order.range, order.maximumLength);
}

/** Reads what strangers wrote, one thing after the other. */
parentPort?.on("message", (order: ReadingOrder) => {
  void Promise.resolve()
    .then(() => read(order))
    .then(
      (found) => parentPort?.postMessage({ found }, []),
      (error: unknown) => parentPort?.postMessage({ error: String(error) }, []),
    );
});
