import { cpSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { folderIdentity, lastingIdentity } from "../worker/entry-status.ts";
import { registryPath } from "../registry.ts";
import { devicesForTests } from "./devices-for-tests.ts";

const all = devicesForTests();

/** Both have the same device id and key, and remember the same past with the cloud. */
async function becomeTwins(): Promise<void> {
  const { one, two } = all;
  await Promise.all([one.bridge.close(), two.bridge.close()]);
  rmSync(two.home, { recursive: true });
  cpSync(one.home, two.home, { recursive: true, preserveTimestamps: true });
  cpSync(one.folder, two.folder, { recursive: true, preserveTimestamps: true });
  // For the copy, its folder is the same one.
  const [mine, theirs] = [one, two].map(({ folder }) => lastingIdentity(folderIdentity(folder)).id);
  const agreed = join(two.home, "local-bridge/sync", one.workspaceId, "agreed.json");
  for (const path of [registryPath(two.home, "ada"), agreed]) {
    const text = readFileSync(path, "utf8").replaceAll(one.folder, two.folder);
    writeFileSync(path, text.replaceAll(mine!, theirs!));
  }
  two.workspaceId = one.workspaceId;
  for (const device of [one, two]) await device.restart();
}

test("a computer and its copy, which has the same key, don't write over each other", async () => {
  const { one, two } = all;
  one.write("notes.txt", "one\ntwo\nthree\n");
  one.write("plan.txt", "start");
  await one.share();
  await becomeTwins();
  expect(two.bridge.mounts.records).toMatchObject([{ root: two.folder }]);

  one.write("notes.txt", "ONE\ntwo\nthree\n");
  two.write("notes.txt", "one\ntwo\nTHREE\n");
  two.write("new.txt", "new");
  for (const device of [one, two, one]) await device.sync();
  for (const device of [one, two]) {
    expect([device.read("notes.txt"), device.read("new.txt")]).toEqual([
      "ONE\ntwo\nTHREE\n",
      "new",
    ]);
  }
  for (const device of [one, two]) device.write("plan.txt", device.name);
  const results = await Promise.allSettled([one.sync(), two.sync()]);
  expect(results.map(({ status }) => status).toSorted()).toEqual(["fulfilled", "rejected"]);
  expect([one.read("plan.txt"), two.read("plan.txt")]).toEqual(["one", "two"]);
});
