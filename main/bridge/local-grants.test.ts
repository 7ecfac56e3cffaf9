import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { expect, onTestFinished, test } from "vitest";
import type { BridgeContext, LiveMount } from "./context.ts";
import { LocalGrants } from "./local-grants.ts";
import { authorizeMount } from "./mount-admission.ts";
import { BridgeFiles } from "./worker/bridge-files.ts";

function bridge() {
  const place = realpathSync(mkdtempSync(join(tmpdir(), "zundra-grants-")));
  const folder = join(place, "private");
  const [root, other] = [join(place, "project"), join(place, "other")];
  for (const path of [folder, join(root, "src"), other]) mkdirSync(path, { recursive: true });
  const record = { ...authorizeMount(root), id: "ws_1", base: null, chatId: "chat" };
  const io = new BridgeFiles(record);
  const mount: LiveMount = { record, io, scan: io, closed: false };
  const context = {
    uid: "u1",
    folder,
    mounts: new Map([["ws_1", mount]]),
    stopped: new AbortController().signal,
  } as unknown as BridgeContext;
  const problems: unknown[] = [];
  const opened: LocalGrants[] = [];
  const open = () => {
    const grants = new LocalGrants(
      context,
      (chatId) => (chatId === "chat" ? root : undefined),
      (problem) => problems.push(problem),
    );
    opened.push(grants);
    return grants;
  };
  onTestFinished(async () => {
    await Promise.all([io, ...opened].map((each) => each.close()));
    rmSync(place, { recursive: true });
  });
  return { folder, root, other, open, grants: open(), problems };
}

const data = (text: string) => Buffer.from(text).toString("base64");

test("a folder of the chat's project is pointed at, any other is given, and both are found again", () => {
  const { root, other, open, grants } = bridge();
  const inner = grants.folder("ws_1", "chat", join(root, "src"));
  expect(inner).toMatchObject({ name: "@src/", path: "zundra-context-reference:src", size: 0 });
  const outer = grants.folder("ws_1", "chat", other);
  expect(outer).toMatchObject({ name: "other", kind: "folder", reference: { token: "@other" } });
  const places = open().resolve("ws_1", "chat", [inner, outer]);
  expect(places.map(({ path }) => path)).toEqual([join(root, "src"), other]);

  const refused = (attachment: ChatAttachment, workspace = "ws_1", chat = "chat") =>
    expect(() => grants.resolve(workspace, chat, [attachment])).toThrow("scope");
  refused(outer, "ws_2");
  refused(outer, "ws_1", "another");
  refused({ ...inner, path: "zundra-context-reference:../other" });
  expect(grants.isThere("chat", outer)).toBe(true);
  renameSync(other, `${other}2`);
  mkdirSync(other);
  refused(outer);
  expect(grants.isThere("chat", outer)).toBe(false);
});

test("a single file is given by what it really is, and only it can be read", async () => {
  const { other, grants } = bridge();
  // Names that only some systems allow.
  const name = "Why? 12:30.JPG";
  writeFileSync(join(other, name), "picture");
  writeFileSync(join(other, "next"), "not given");
  symlinkSync(join(other, name), join(other, "link.txt"));
  const given = grants.file("ws_1", "chat", join(other, name));
  expect(given).toMatchObject({ kind: "image", size: 7, name });
  const linked = grants.file("ws_1", "chat", join(other, "link.txt"));
  expect(linked).toMatchObject({ name: "link.txt", size: 7 });
  for (const { path } of [given, linked]) {
    expect((await grants.read("chat", path)).bytes.toString()).toBe("picture");
  }
  await expect(grants.read("another", given.path)).rejects.toThrow("scope");

  const inside = `@context/${given.id.slice(-36)}`;
  const serve = (method: string, params: object, chatId = "chat") =>
    grants.serve({ chatId, method: `bridge.fs.${method}`, params: { ...params } });
  expect(await serve("list", { directory: `${inside}/` })).toEqual([
    { name, path: name, kind: "file" },
  ]);
  expect(await serve("read", { path: `${inside}/${name}` })).toMatchObject({
    data: data("picture"),
  });
  for (const path of ["next", "../private", ""]) {
    await expect(serve("read", { path: `${inside}/${path}` })).rejects.toThrow("scope");
  }
  await expect(serve("write", { path: `${inside}/${name}` })).rejects.toThrow("scope");
  await expect(serve("read", { path: `${inside}/${name}` }, "another")).rejects.toThrow("scope");
});

test("credentials aren't given, under their own or another name", () => {
  const { folder, other, grants } = bridge();
  writeFileSync(join(other, "id_rsa"), "");
  symlinkSync(join(other, "id_rsa"), join(other, "notes.txt"));
  for (const name of ["id_rsa", "notes.txt"]) {
    expect(() => grants.file("ws_1", "chat", join(other, name))).toThrow(
      "Sensitive credential files",
    );
  }
  expect(readdirSync(folder)).toEqual([]);
});

test("pasted content lies in a folder of its own, which goes with its grant", async () => {
  const { folder, root, grants } = bridge();
  const paste = (name: string, dataBase64: string, chat = "chat") =>
    grants.content("ws_1", chat, { name, dataBase64 });
  const pasted = await paste("a/b:c.png", data("picture"));
  expect(pasted).toMatchObject({ name: "b_c.png", kind: "image", size: 7 });
  const kept = await paste("a.txt", data("kept"), "chat:2");
  for (const bad of ["", "YQ", "YQ==\n"]) await expect(paste("a", bad)).rejects.toThrow("scope");
  await expect(paste("..", data("a"))).rejects.toThrow("scope");
  const [place] = grants.resolve("ws_1", "chat", [pasted]);
  expect(readFileSync(place?.path ?? "", "utf8")).toBe("picture");

  grants.folder("ws_1", "chat", root);
  await grants.revoke("chat");
  expect(existsSync(place?.path ?? "")).toBe(false);
  expect(existsSync(root)).toBe(true);
  expect((await grants.read("chat:2", kept.path)).bytes.toString()).toBe("kept");
  await grants.release("ws_1");
  expect(readdirSync(folder)).toHaveLength(1);
});

test("a damaged list of grants is kept aside, and gives nothing", async () => {
  const { folder, other, open, grants, problems } = bridge();
  const given = grants.folder("ws_1", "chat", other);
  const [name = ""] = readdirSync(folder);
  const text = readFileSync(join(folder, name), "utf8");
  writeFileSync(join(folder, name), text.replace('"only"', '"x"').replace('"local"', '"cloud"'));
  expect(() => open().resolve("ws_1", "chat", [given])).toThrow("scope");
  expect([problems.length, readdirSync(folder).length]).toEqual([1, 1]);
});
