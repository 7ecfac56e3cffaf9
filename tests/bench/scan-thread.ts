import { parentPort } from "node:worker_threads";
import { folderIdentity } from "../../main/bridge/worker/entry-status.ts";
import { BridgeFiles } from "../../main/bridge/worker/bridge-files.ts";

/** Has a folder scanned twice, as whatever keeps it in step with the cloud does, and tells of each time. */
async function scanTwice(root = ""): Promise<void> {
  const worker = new BridgeFiles({
    root,
    identity: folderIdentity(root),
    policy: "cloud",
  });
  for (let time = 0; time < 2; time += 1) {
    await worker.call("scanDetailed", { remember: true });
    parentPort?.postMessage(time, []);
  }
  await worker.close();
  process.exit();
}

void scanTwice(process.argv.at(-2));
