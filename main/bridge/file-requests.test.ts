import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { expect, onTestFinished, test } from "vitest";
import type { LiveMount } from "./context.ts";
import { serveFileRequest } from "./file-requests.ts";
import { folderIdentity } from "./worker/entry-status.ts";
import { clearLeftovers } from "./rollback.ts";
import { BridgeFiles } from "./worker/bridge-files.ts";

function mounted() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-requests-")));
  const root = join(folder, "root");
  mkdirSync(root);
  const identity = folderIdentity(root);
  const record = { id: "ws_1", base: null, root, identity, policy: "local" as const };
  const mount: LiveMount = {
    record,
    io: new BridgeFiles(record),
    scan: new BridgeFiles(record),
    closed: false,
  };
  onTestFinished(async () => {
    await Promise.all([mount.io.close(), mount.scan.close()]);
    rmSync(folder, { recursive: true });
  });
  const serve = (method: string, params: Record<string, unknown>) =>
    serveFileRequest({ folder }, mount, { method: `bridge.fs.${method}`, params });
  const copies = () => {
    const place = join(folder, "rollback/ws_1");
    return readdirSync(place).map((name) => readFileSync(join(place, name), "utf8"));
  };
  return { folder, root, mount, serve, copies };
}

const data = Buffer.from("new").toString("base64");

test("what is replaced or removed is kept, wherever the request wants the copy", async () => {
  const { folder, root, serve, copies } = mounted();
  const written = await serve("write", { path: "a", data, expectedHash: null });
  expect(written).toEqual({ sha256: sha256("new") });
  expect(copies()).toEqual([]);
  const backup = join(folder, "elsewhere");
  await serve("remove", { path: "a", data, expectedHash: sha256("new"), backup });
  expect(copies()).toEqual(["new"]);
  expect([readdirSync(root), readdirSync(folder)]).toEqual([[], ["rollback", "root"]]);
  await expect(serve("write", { path: "a", data: null, expectedHash: null })).rejects.toThrow(
    "scope",
  );
  await expect(serve("search", {})).rejects.toThrow("unavailable");
});

const name = (digit: string) => `.zundra-${"0".repeat(35)}${digit}.tmp`;

test("after a kill only what exists elsewhere too is removed", async () => {
  const { folder, root, mount, serve, copies } = mounted();
  writeFileSync(join(root, "a"), "old");
  await serve("write", { path: "a", data, expectedHash: sha256("old") });
  expect(copies()).toEqual(["old"]);
  mkdirSync(join(root, "b"));
  writeFileSync(join(root, "b", name("1")), "old");
  writeFileSync(join(root, name("2")), "new");
  writeFileSync(join(root, name("3")), "only here");
  const all = readdirSync(root, { recursive: true }).length;
  await clearLeftovers({ folder }, mount);
  expect(readdirSync(root, { recursive: true })).toHaveLength(all);
  await clearLeftovers({ folder }, mount, Date.now() + 1000);
  expect([readdirSync(root), readdirSync(join(root, "b"))]).toEqual([[name("3"), "a", "b"], []]);
});
