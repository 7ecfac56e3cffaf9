import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { BridgeError, type FolderSync, type LiveMount } from "./context.ts";
import { excludeFiles } from "./excluded-files.ts";
import { folderIdentity } from "./worker/entry-status.ts";
import { BridgeFiles } from "./worker/bridge-files.ts";

function shared(policy: "cloud" | "local") {
  const place = realpathSync(mkdtempSync(join(tmpdir(), "zundra-excluded-")));
  const root = join(place, "root");
  mkdirSync(join(root, "a b"), { recursive: true });
  const identity = folderIdentity(root);
  const record = { root, identity, policy, id: "ws_1", base: null };
  const io = new BridgeFiles(record);
  onTestFinished(async () => {
    await io.close();
    rmSync(place, { recursive: true });
  });
  const mount: LiveMount = { record, io, scan: io, closed: false };
  const context = { folder: join(place, "private"), mounts: new Map([["ws_1", mount]]) };
  const passes: (boolean | undefined)[] = [];
  const sync: FolderSync = {
    run: (_id, force) => {
      passes.push(force);
      return force ? Promise.resolve() : Promise.reject(new BridgeError("storage_quota_exceeded"));
    },
    status: () => ({ syncing: true }),
  };
  const file = (path: string) => {
    writeFileSync(join(root, path), "");
    return join(root, path);
  };
  const exclude = (paths: string[], cloudRequired = true) =>
    excludeFiles(context, sync, "ws_1", paths, { cloudRequired });
  const rules = () => readFileSync(join(root, ".zundraignore"), "utf8");
  return { place, root, file, exclude, rules, passes };
}

test("a file is left out by a rule of its own, once, even while the cloud is full", async () => {
  const { file, exclude, rules, passes } = shared("cloud");
  const odd = file("a b/#1 [x].txt");
  writeFileSync(file(".zundraignore"), "/old");
  await exclude([odd, odd]);
  await exclude([odd, file("old")]);
  expect(rules()).toBe("/old\n/a\\ b/\\#1\\ \\[x\\].txt\n");
  expect(passes).toEqual([undefined, true, undefined, true]);
});

test("only files of the folder can be left out, and too many rules change nothing", async () => {
  const { place, root, file, exclude, rules } = shared("cloud");
  symlinkSync("a b", join(root, "link"));
  writeFileSync(join(place, "outside"), "");
  const refused = [
    root,
    join(root, "a b"),
    join(root, "gone"),
    join(root, "link"),
    join(place, "outside"),
  ];
  for (const path of refused) await expect(exclude([path])).rejects.toThrow("scope");
  const long = "x".repeat(70_000);
  writeFileSync(file(".zundraignore"), long);
  await expect(exclude([file("a")])).rejects.toThrow("ignore_rules_too_large");
  expect(rules()).toBe(long);
  const local = shared("local");
  await expect(local.exclude([local.file("a")])).rejects.toThrow("cloud_mount_required");
});
