import { parentPort } from "node:worker_threads";
import { digestOfFolder } from "./pages-digest.ts";

// A failure ends the thread, which tells it to whoever waits.
parentPort?.once("message", (folder: string) => {
  void digestOfFolder(folder).then((digest) => parentPort?.postMessage(digest, []));
});
