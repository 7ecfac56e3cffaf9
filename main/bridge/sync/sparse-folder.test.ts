import { randomUUID } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { expect, test } from "vitest";
import { authorizeMount } from "../mount-admission.ts";
import type { Device } from "./device-for-tests.ts";
import { devicesForTests } from "./devices-for-tests.ts";

const all = devicesForTests();

/** As only an older program has mounted folders. */
async function mountSparse(device: Device, workspaceId: string): Promise<void> {
  const { bridge, folder } = device;
  mkdirSync(folder, { recursive: true });
  device.workspaceId = workspaceId;
  const record = {
    ...authorizeMount(folder),
    policy: "sparse",
    id: workspaceId,
    base: null,
  } as const;
  await bridge.connection.ensure(bridge.mounts.replace(record));
}

test("an older folder goes on exchanging its texts, and no secret leaves it", async () => {
  const { one, two } = all;
  const workspaceId = `ws_${randomUUID()}`;
  await mountSparse(one, workspaceId);
  one.write("notes.txt", "one\ntwo\nthree\n");
  one.write("gone.txt", "gone");
  one.write(".env", "KEY=secret");
  await one.sync();
  await mountSparse(two, workspaceId);
  await two.sync();
  expect([two.read("notes.txt"), two.has(".env")]).toEqual(["one\ntwo\nthree\n", false]);

  one.write("notes.txt", "ONE\ntwo\nthree\n");
  two.write("notes.txt", "one\ntwo\nTHREE\n");
  rmSync(`${two.folder}/gone.txt`);
  for (const device of [two, one, two]) await device.sync();
  for (const device of [one, two]) {
    expect([device.read("notes.txt"), device.has("gone.txt")]).toEqual([
      "ONE\ntwo\nTHREE\n",
      false,
    ]);
  }
  expect(one.read(".env")).toBe("KEY=secret");

  const proposals = () => all.cloud.service.heard("POST /v1/workspaces/:workspace/manifest").length;
  const before = proposals();
  for (const device of [one, two, one]) await device.sync();
  expect(proposals()).toBe(before);

  for (const device of [one, two]) device.write("notes.txt", device.name);
  const [first, second] = await one.sync().then(
    () => [one, two],
    () => [two, one],
  );
  await expect(second!.sync()).rejects.toThrow("sync_conflict");
  const files = second!.conflicts.at(-1)?.files ?? [];
  await second!.bridge.sync.review(workspaceId, files, "cloud");
  expect(second!.read("notes.txt")).toBe(first!.name);
});
