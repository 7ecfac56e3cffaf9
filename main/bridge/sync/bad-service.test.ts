import { readdirSync } from "node:fs";
import { join } from "node:path";
import type { CasManifest } from "@zundra/protocol/manifest";
import { sha256 } from "@zundra/system/sha256";
import { beforeEach, expect, test } from "vitest";
import { devicesForTests } from "./devices-for-tests.ts";

const all = devicesForTests();

beforeEach(async () => {
  all.one.write("a.txt", "a");
  await all.share();
});

const link = (relPath: string, target: string) =>
  ({ relPath, target, tier: "L", size: 0, mode: 0o777, mtimeMs: 0 }) as const;
const folder = (relPath: string) =>
  ({ relPath, tier: "D", size: 0, mode: 0o755, mtimeMs: 0 }) as const;

test.each([
  ["a hook", [folder("new"), folder(".git/hooks/pre-commit")]],
  ["settings of git under another spelling", [folder("new"), folder("x/.GIT/config")]],
  ["git's folder by its short name", [folder("new"), folder("GIT~1/config")]],
  ["a link that leads out", [folder("new"), link("out", "../../secret")]],
  ["links that lead out together", [link("a/b/up", ".."), link("out", "A/b/up/../..")]],
  ["a path that leads out", [folder("new"), folder("../out")]],
  ["names that differ only in case", [folder("new"), folder("Case"), folder("case")]],
])("nothing is written of a manifest with %s", async (_what, entries) => {
  const { one, cloud } = all;
  const { workspaceId } = one;
  const manifest: CasManifest = { formatVersion: 3, workspaceId, baseRevision: null, entries };
  cloud.ada.manifests.publish(workspaceId, manifest);
  await expect(one.sync()).rejects.toThrow(/^(?:scope|workspace_sync_failed|external_symlink.*)$/);
  expect(readdirSync(one.folder)).toEqual(["a.txt"]);
});

test("a file whose bytes aren't those that were promised never takes the place of another", async () => {
  const { one, two, cloud } = all;
  two.write("a.txt", "b".repeat(3_000_000));
  cloud.service.strike({ name: "nonsense", at: "GET blob", times: 5 });
  await two.sync();
  await expect(one.sync()).rejects.toThrow("workspace_integrity");
  expect(one.read("a.txt")).toBe("a");
  cloud.service.recover();
  await one.sync();
  expect(sha256(one.read("a.txt"))).toBe(sha256("b".repeat(3_000_000)));
  expect(readdirSync(join(one.home, "local-bridge/staging"), { recursive: true })).toHaveLength(1);
});

test("what couldn't go up for a moment follows by itself", async () => {
  const { one, two, cloud } = all;
  cloud.service.strike({ name: "refuses", value: 503, at: "PUT blob", times: 50 });
  one.write("a.txt", "later");
  await expect(one.sync()).rejects.toThrow("workspace_upload_failed");
  // Until here the change itself was a reason to try.
  await cloud.clock.pass(5000);
  await expect(one.sync()).rejects.toThrow("workspace_upload_failed");
  cloud.service.recover();
  const arrives = async () => {
    // No more at a time: a new line would be a reason to try, too.
    await cloud.clock.pass(10_000);
    await two.sync();
    return two.read("a.txt");
  };
  await expect.poll(arrives, { timeout: 20_000 }).toBe("later");
});

test("a commit whose answer is lost is no conflict, though the folder has changed since", async () => {
  const { one, two, cloud } = all;
  const commit = "POST /v1/workspaces/:workspace/manifest/commit";
  cloud.service.strike({ name: "answerLost", at: commit });
  one.write("a.txt", "first");
  await one.sync().catch(() => {});
  one.write("a.txt", "second");
  for (const device of [one, two]) await device.sync();
  expect([one.read("a.txt"), two.read("a.txt")]).toEqual(["second", "second"]);
});

test("a service that has gone back to an older state takes nothing from the devices", async () => {
  const { one, two, cloud } = all;
  const { workspaceId } = one;
  const { manifests } = cloud.ada;
  const old = manifests.headOf(workspaceId) ?? "";
  for (const text of ["newer", "newest"]) {
    one.write("a.txt", text);
    one.write(`${text}.txt`, text);
    for (const device of [one, two]) await device.sync();
  }
  manifests.goBack(workspaceId, old);
  await expect(one.sync()).rejects.toThrow("sync_conflict");
  const files = one.conflicts.at(-1)?.files ?? [];
  expect(files.map(({ path }) => path)).toEqual(["a.txt"]);
  await one.bridge.sync.review(workspaceId, files, "local");
  await two.sync();
  for (const device of [one, two]) {
    expect(["a.txt", "newer.txt", "newest.txt"].map((name) => device.read(name))).toEqual([
      "newest",
      "newer",
      "newest",
    ]);
  }
});
