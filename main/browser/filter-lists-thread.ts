import { FiltersEngine } from "@ghostery/adblocker";

// The build makes one script of this module, to run in a thread, and a script can't import these.
const { parentPort } = process.getBuiltinModule("node:worker_threads");

/** Makes one engine of all lists, and gives it as bytes. The thread then ends. */
parentPort?.once("message", (texts: string[]) => {
  parentPort?.postMessage(FiltersEngine.parse(texts.join("\n")).serialize(), []);
});
