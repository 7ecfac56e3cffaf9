import { execFileSync, fork } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { Device } from "../../main/bridge/sync/device-for-tests.ts";
import { fetchWithTestBlobs } from "../../main/network/test-blobs.ts";
import { ManualClock } from "../doubles/manual-clock.ts";
import type { WorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { type Benchmark, medianTime, middle } from "./benchmark.ts";

const MiB = 1024 * 1024;
/** In which the system has told of every change. */
const watcherMs = 300;
/** Longer than a folder has to be quiet before it is compared. */
const pauseMs = 2000;

/** In a process of its own: what the service does is none of the program's work. */
async function startService() {
  const service = fork(join(import.meta.dirname, "service-process.mjs"));
  const [places] = (await once(service, "message")) as [Pick<WorkspaceService, "url" | "blobs">];
  const close = async () => {
    service.disconnect();
    await once(service, "exit");
  };
  return { ...places, close };
}

/** Two computers of one account, and a folder on the first. */
async function withDevices<Result>(
  work: (one: Device, two: Device, clock: ManualClock) => Promise<Result>,
): Promise<Result> {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-bench-")));
  const clock = new ManualClock(new Date().toISOString());
  const service = await startService();
  const { fetch } = globalThis;
  globalThis.fetch = fetchWithTestBlobs(fetch, service.blobs);
  const [one, two] = ["one", "two"].map((name) => new Device(name, root, { service, clock }));
  mkdirSync(one!.folder);
  try {
    return await work(one!, two!, clock);
  } finally {
    await Promise.all([one!.bridge.close(), two!.bridge.close()]);
    globalThis.fetch = fetch;
    await service.close();
    rmSync(root, { recursive: true });
  }
}

export default [
  {
    what: "bring one changed file among 50,000 to another device",
    against: "4 s",
    aim: 1,
    measure: () =>
      withDevices(async (one, two, clock) => {
        for (let folder = 0; folder < 500; folder += 1) {
          mkdirSync(join(one.folder, `part-${folder}`));
          for (let file = 0; file < 100; file += 1) {
            one.write(
              `part-${folder}/module-${file}.ts`,
              `export const value = ${folder * file};\n`,
            );
          }
        }
        await one.share();
        await two.checkOut(one.workspaceId);
        const pass = async () => {
          await sleep(watcherMs);
          await clock.pass(pauseMs);
        };
        const times: number[] = [];
        for (let change = 1; change <= 3; change += 1) {
          await pass();
          for (const device of [one, two]) await device.sync();
          one.write("part-3/module-4.ts", `export const value = "${change}";\n`);
          await pass();
          const start = performance.now();
          while (!two.read("part-3/module-4.ts").includes(`"${change}"`)) await sleep(5);
          times.push(performance.now() - start);
        }
        return { ours: middle(times), theirs: 4000 };
      }),
  },
  {
    what: "bring a file of 1 GB into the cloud for the first time",
    against: "cp and sha256sum",
    aim: 4,
    measure: () =>
      withDevices(async (one) => {
        const path = join(one.folder, "film.mp4");
        const part = Buffer.alloc(64 * MiB);
        for (let at = 0; at < 16; at += 1) {
          for (let word = 0; word < part.length; word += 4096) part.writeInt32LE(at * word, word);
          writeFileSync(path, part, { flag: "a" });
        }
        const theirs = await medianTime(1, () => {
          execFileSync("cp", [path, `${one.folder}.copy`]);
          execFileSync("sha256sum", [`${one.folder}.copy`]);
        });
        return { ours: await medianTime(1, () => one.share()), theirs };
      }),
  },
] satisfies Benchmark[];
