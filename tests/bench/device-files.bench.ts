import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { programFolder } from "@zundra/system/program-folder";
import { folderIdentity } from "../../main/bridge/worker/entry-status.ts";
import { BridgeFiles } from "../../main/bridge/worker/bridge-files.ts";
import { type Benchmark, inTurns, medianTime, watchPauses } from "./benchmark.ts";
import script from "./scan-thread.ts?script";

/** A mounted folder with as many files, and its worker. */
async function withFolder<Result>(
  folders: number,
  files: number,
  work: (worker: BridgeFiles, root: string) => Promise<Result>,
): Promise<Result> {
  const root = mkdtempSync(join(tmpdir(), "zundra-bench-"));
  for (let folder = 0; folder < folders; folder += 1) {
    const path = join(root, `package-${folder % 10}`, `part-${folder}`);
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < files; file += 1) {
      writeFileSync(join(path, `module-${file}.ts`), `export const value = ${folder * file};\n`);
    }
  }
  const worker = new BridgeFiles({
    root,
    identity: folderIdentity(root),
    policy: "cloud",
  });
  try {
    return await work(worker, root);
  } finally {
    await worker.close();
    rmSync(root, { recursive: true });
  }
}

const scan = (worker: BridgeFiles) => () => worker.call("scanDetailed", { remember: true });

/** 100,000 files that git knows, and that were looked at once. */
const withRepository = <Result>(work: (worker: BridgeFiles, root: string) => Promise<Result>) =>
  withFolder(1000, 100, async (worker, root) => {
    const git = (...args: string[]) => execFileSync("git", ["-C", root, ...args]);
    git("init", "-q");
    git("add", ".");
    git("-c", "user.name=a", "-c", "user.email=a", "commit", "-qm", "a");
    await scan(worker)();
    return work(worker, root);
  });

export default [
  {
    what: "list 10,000 entries of a mounted folder",
    against: "100 ms",
    aim: 1,
    measure: () =>
      withFolder(1, 10_000, async (worker) => {
        const directory = "package-0/part-0";
        await worker.call("list", {});
        return { ours: await medianTime(9, () => worker.call("list", { directory })), theirs: 100 };
      }),
  },
  {
    what: "scan 100,000 unchanged files again",
    against: "git status",
    aim: 10,
    measure: () =>
      withRepository((worker, root) =>
        inTurns(
          5,
          () => medianTime(1, scan(worker)),
          () => medianTime(1, () => execFileSync("git", ["-C", root, "status", "--short"])),
        ),
      ),
  },
  {
    what: "longest pause of the program while a thread has them scanned",
    against: "16 ms",
    aim: 1,
    measure: () =>
      withRepository(async (_worker, root) => {
        const thread = new Worker(script, { eval: true, argv: [root, programFolder] });
        await once(thread, "message");
        const longestPause = watchPauses();
        await once(thread, "message");
        const ours = longestPause();
        await once(thread, "exit");
        return { ours, theirs: 16 };
      }),
  },
] satisfies Benchmark[];
