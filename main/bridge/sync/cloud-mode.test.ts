import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { devicesForTests } from "./devices-for-tests.ts";

const all = devicesForTests();

const policy = () => all.one.bridge.mounts.records[0]?.policy;
const modes = () =>
  all.cloud.service
    .heard("POST /v1/workspaces/:workspace/sync-mode")
    .map(({ body }) => (body as { storageMode: string }).storageMode);

test("a folder that doesn't fit into the cloud stays on its device, and the service knows it", async () => {
  const { one, cloud } = all;
  one.write("a.txt", "a");
  cloud.service.strike({ name: "full" });
  await expect(one.share()).rejects.toThrow("storage_quota_exceeded");
  expect([policy(), modes()]).toEqual(["local", ["cloud", "local"]]);
  cloud.service.recover();
  await one.share();
  expect([policy(), modes().at(-1)]).toEqual(["cloud", "cloud"]);
});

test("what the user keeps on this device leaves the cloud, and so does the whole folder", async () => {
  const { one, two } = all;
  for (const name of ["a.txt", "b.txt", "film.bin"]) one.write(name, name);
  one.workspaceId = one.bridge.mounts.mount(one.folder).workspaceId;
  await one.bridge.cloudMode.enable(one.folder, ["film.bin"]);
  await two.checkOut(one.workspaceId);
  expect([two.has("a.txt"), two.has("film.bin")]).toEqual([true, false]);

  await one.bridge.cloudMode.keepFilesLocal(one.workspaceId, [join(one.folder, "a.txt")]);
  await two.sync();
  expect([one.has("a.txt"), two.has("a.txt"), two.has("b.txt")]).toEqual([true, false, true]);

  await one.bridge.cloudMode.disable(one.workspaceId);
  expect(policy()).toBe("local");
  const heard = () => all.cloud.service.heard("POST /v1/workspaces/:workspace/manifest").length;
  const before = heard();
  one.write("b.txt", "mine alone");
  await one.sync();
  expect(heard()).toBe(before);
});

test("whoever keeps files here by rules that can't be used hears of it, once", async () => {
  const { one } = all;
  one.write("rules", "secret.txt");
  symlinkSync("rules", join(one.folder, ".zundraignore"));
  await one.share();
  one.write("a.txt", "a");
  await one.sync();
  const warnings = one.news.flatMap((news) => ("warning" in news ? [news.warning?.code] : []));
  expect(warnings).toEqual(["sync_rules_not_used"]);
});

test("what would go to the cloud is counted before, without anything that can be made again", async () => {
  const { one } = all;
  one.write("package.json", "{}");
  one.write("node_modules/x/index.js", "x");
  one.write("cache/CACHEDIR.TAG", "Signature: 8a477f597d28d172789f06886806bc55\n");
  one.write("src/a.ts", "12345");
  expect(await one.bridge.cloudMode.preflight(one.folder)).toMatchObject({
    name: "project",
    files: 2,
    bytes: 7,
    partial: false,
    cloudAllowed: true,
  });
  await expect(one.bridge.cloudMode.preflight("/etc")).rejects.toThrow("protected_directory");
});
