import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { afterEach, beforeEach, expect, test } from "vitest";
import { mediaArtifactDirectoryParts } from "../../files/runtime-paths.ts";
import { ChatStore } from "../chats/chat-store.ts";
import { Attachments } from "./attachments.ts";
import { ChatScope } from "./chat-scope.ts";
import { recordedFile } from "./recorded-files.ts";
import { References } from "./references.ts";

let home: string;
let folder: string;
let store: ChatStore;
let chat: ChatRecord;
let scope: ChatScope;
let attachments: Attachments;
let references: References;

const onProblem = (error: unknown) => expect.fail(String(error));

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "zundra-files-")));
  folder = join(home, "project");
  mkdirSync(join(folder, "src"), { recursive: true });
  writeFileSync(join(folder, "src/main.py"), "print()\n");
  store = new ChatStore(join(home, "data"), { onProblem });
  chat = store.create({ cwd: folder, scope: "folder", permission: "ask" });
  scope = new ChatScope({ root: join(home, "data"), store });
  attachments = new Attachments({
    store,
    scope,
    skills: () => [],
    forgetLoaded: () => {},
    isOnEngine: ({ agent = "zundra" }) => agent === "zundra",
  });
  references = new References({
    store,
    scope,
    attachments,
    projects: () => [],
    skills: () => [],
    workspaceRoot: (path) => path,
  });
});
afterEach(async () => {
  await store.stop();
  rmSync(home, { recursive: true, force: true });
});

test("a path is found as agents and pages write it, and never outside the chat's folders", () => {
  const main = join(folder, "src/main.py");
  for (const path of ["src/main.py", main, `file://${main}`, ".../src/main.py"]) {
    expect(scope.file(chat.id, path)).toBe(main);
  }
  const summer = join(folder, "été.txt".normalize("NFD"));
  writeFileSync(summer, "");
  expect(scope.file(chat.id, "été.txt".normalize("NFC"))).toBe(summer);
  writeFileSync(join(home, "private.txt"), "secret");
  symlinkSync(join(home, "private.txt"), join(folder, "link.txt"));
  for (const path of ["../private.txt", "link.txt", join(home, "private.txt")]) {
    expect(() => scope.file(chat.id, path)).toThrow("outside this chat's workspace");
  }
  expect(() => scope.file(chat.id, "src/gone.py")).toThrow("ENOENT");
  chat.permission = "full";
  expect(scope.file(chat.id, "link.txt")).toBe(join(home, "private.txt"));
});

test("a chat of the cloud has its folder here and what was made for it, and nothing else", async () => {
  const root = join(home, "data");
  const made = (chatId: string) => join(root, ...mediaArtifactDirectoryParts(chatId, "turn"));
  for (const id of ["far", "other"]) {
    mkdirSync(made(id), { recursive: true });
    writeFileSync(join(made(id), `${id}.png`), "");
  }
  const mountedFolder = (chatId: string) => (chatId === "far" ? folder : undefined);
  const cloud = new ChatScope({ root, store, mountedFolder });
  expect((await cloud.open("far")).cwd).toBe(folder);
  expect(cloud.file("far", "src/main.py")).toBe(join(folder, "src/main.py"));
  for (const path of [".zundra-artifacts/far.png", join(made("far"), "far.png")]) {
    expect(cloud.file("far", path)).toBe(join(made("far"), "far.png"));
  }
  expect(cloud.tryFile("other", "other.png")).toBe(join(made("other"), "other.png"));
  expect(() => cloud.file("far", join(made("other"), "other.png"))).toThrow("outside");
  expect(() => cloud.file("nobody", "src/main.py")).toThrow("Chat not found.");
});

test("a file that the agent wrote elsewhere is found, and one that is gone can be read again", () => {
  mkdirSync(join(folder, "out"));
  writeFileSync(join(folder, "out/notes.md"), "new");
  const items = [change("gone.md", "+one\n+two"), change("out/notes.md", "+new")];
  chat.turns.push({ id: "t", status: "completed", startedAt: "", items });
  expect(scope.file(chat.id, "notes.md")).toBe(join(folder, "out/notes.md"));
  expect(recordedFile(chat, "gone.md#L2")).toEqual({
    path: join(folder, "gone.md"),
    content: "one\ntwo",
  });
  expect(recordedFile(chat, "other.md")).toBeUndefined();
});

test("files are copied, data gets a name, a folder joins the chat, and each can be used", async () => {
  const data = { dataBase64: "aGVsbG8=", mimeType: "image/png" };
  const long = join(folder, `${"A grebe on its nest ".repeat(8)}.png`);
  writeFileSync(long, "png");
  const items = [join(folder, "src/main.py"), data, { ...data, name: "a/b:c?.png" }, folder, long];
  const attached = await attachments.attach(chat.id, items);
  expect(attached.map(({ name, kind }) => [name, kind])).toEqual([
    ["main.py", "file"],
    ["pasted-image-2.png", "image"],
    ["b_c_.png", "image"],
    ["project", "folder"],
    [`${"A grebe on its nest ".repeat(8).slice(0, 116)}.png`, "image"],
  ]);
  expect(chat.inheritedAttachmentRoots).toEqual([folder]);
  for (const attachment of attached) attachments.assertInputAttachment(chat, attachment);

  const other = store.create({ cwd: home });
  const [own] = attached as [ChatAttachment];
  expect(() => attachments.assertInputAttachment(other, own)).toThrow("does not belong");
  rmSync(own.path);
  const restored = await attachments.restoreDraftAttachments(chat.id, attached);
  expect(restored.map(({ unavailable }) => unavailable)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
  await expect(attachments.attach(chat.id, [{ name: "x" }])).rejects.toThrow("isn't valid");
});

test("our own engine gets no picture that its message can't carry, and any text", async () => {
  const paths = ["photo.PNG", "log.txt"].map((name) => join(folder, name));
  for (const path of paths) writeFileSync(path, "");
  const sizes = (bytes: number) => paths.forEach((path) => truncateSync(path, bytes));
  const limit = 24 * 1024 * 1024;
  sizes(limit);
  expect(await attachments.attach(chat.id, paths)).toHaveLength(2);
  sizes(limit + 1);
  const refusal = "exceeds Zundra’s 24 MiB attachment limit";
  await expect(attachments.attach(chat.id, paths)).rejects.toThrow(refusal);
  const data = { mimeType: "application/pdf", bytes: new Uint8Array(limit + 1) };
  await expect(attachments.attach(chat.id, [data])).rejects.toThrow(refusal);
  expect(await attachments.attach(chat.id, paths.slice(1))).toHaveLength(1);
  chat.agent = "claude";
  expect(await attachments.attach(chat.id, paths)).toHaveLength(2);
});

test("what is typed after an @ finds files, but a secret only by its whole name", async () => {
  writeFileSync(join(folder, ".env.local"), "KEY=1");
  expect(await find("main")).toEqual(["src/main.py"]);
  expect(await find("src/")).toEqual(["src/main.py"]);
  expect(await find("")).toEqual(["src/", "src/main.py"]);
  expect(await find(".env")).toEqual([]);
  expect(await find(".env.local")).toEqual([".env.local"]);
});

test("whoever types on while a folder is read finds all that is in it", async () => {
  const typing = new AbortController();
  const first = references.contextCandidates({ query: "m", chatId: chat.id }, typing.signal);
  const next = find("main");
  typing.abort();
  await expect(first).rejects.toThrow("aborted");
  expect(await next).toEqual(["src/main.py"]);
  expect(await find("main.")).toEqual(["src/main.py"]);
});

test("a mentioned conversation becomes a document, and a mentioned file stays where it is", async () => {
  const told = store.create({});
  told.title = "Old talk";
  const items = [{ id: "u", type: "userMessage", text: "Why?" }];
  told.turns.push({ id: "t", status: "completed", startedAt: "", items });
  const conversation = await references.contextReference(
    chat.id,
    { id: told.id, kind: "conversation", label: "Old talk" },
    { kind: "conversation", token: "@Old" },
  );
  expect(conversation).toMatchObject({ name: "Old talk", reference: { sourceId: told.id } });
  const path = join(folder, "src/main.py");
  const mention = { id: path, kind: "file", label: "src/main.py" } as const;
  const reference = { kind: "file", token: "@main.py" } as const;
  expect(await references.contextReference(chat.id, mention, reference)).toMatchObject({ path });
  const wrong = references.contextReference(chat.id, mention, { ...reference, kind: "folder" });
  await expect(wrong).rejects.toThrow("The referenced item changed.");
});

const change = (path: string, diff: string) => ({
  id: path,
  type: "fileChange",
  changes: [{ path, kind: "add", diff }],
});

async function find(query: string): Promise<string[]> {
  const { signal } = new AbortController();
  const { items } = await references.contextCandidates({ query, chatId: chat.id }, signal);
  return items.map(({ label }) => label);
}
