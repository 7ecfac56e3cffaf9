import { parentPort, workerData } from "node:worker_threads";
import { digestOfFolder } from "./pages-digest.ts";

// A failure ends the thread, which tells it to whoever waits.
void digestOfFolder(workerData as string).then((digest) => parentPort?.postMessage(digest, []));
