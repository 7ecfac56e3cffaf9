import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { ShareSettings } from "@zundra/protocol/records/shares";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ShareSurroundings } from "./share-files.ts";
import {
  deviceShareChatKey,
  localShareChoices,
  prepareLocalSharePayload,
} from "./share-payload.ts";

const key = "AIzaSyD-1234567890abcdefghijklmnopqrs";

let root: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "share-")));
  mkdirSync(join(root, "uploads"));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const write = (name: string, content: string | Uint8Array) => {
  writeFileSync(join(root, name), content);
  return join(root, name);
};

const surroundings = (): ShareSurroundings => ({
  home: "/home/ada",
  isAvailable: ({ path }) => path.startsWith(root),
  resolveFile(path) {
    const whole = resolve(root, path);
    return whole.startsWith(root) ? whole : undefined;
  },
});

function chatOf(...turns: object[][]): ChatRecord {
  return {
    id: "00000000-0000-4000-8000-000000000001",
    title: `Notes in ${root}/plan.md`,
    createdAt: "2026-01-01T00:00:00.000Z",
    cwd: root,
    turns: turns.map((items, index) => ({
      id: `t${index + 1}`,
      status: "completed",
      startedAt: "2026-01-02T00:00:00.000Z",
      items: items.map((item, number) => ({ id: `i${number + 1}`, ...item })),
    })),
  } as unknown as ChatRecord;
}

const says = (text: string) => ({ type: "agentMessage", text });
const asks = (text: string, ...files: string[]) => ({
  type: "userMessage",
  text,
  attachments: files.map((name) => {
    return { id: name, name, path: write(`uploads/${name}`, name), kind: "file", size: 1 };
  }),
});
const changes = (...paths: string[]) => ({
  type: "fileChange",
  changes: paths.map((path) => ({ path, kind: path.includes("gone") ? "delete" : "add" })),
});

const choicesOf = (chat: ChatRecord) => localShareChoices(chat, surroundings());
const prepare = (chat: ChatRecord, settings: Partial<ShareSettings> = {}) =>
  prepareLocalSharePayload(chat, { kind: "c", ...settings }, surroundings());
const textOf = (base64 = "") => Buffer.from(base64, "base64").toString();

test("what can be shared are finished turns, and files that were attached or made", async () => {
  for (const name of [
    "plan.md",
    "gone.md",
    "credentials.json",
    "Replay.JSON",
    "tool.bin",
    "tool.md",
    "x.png",
    "y.png",
  ]) {
    write(name, name);
  }
  write("empty.md", "");
  symlinkSync(join(root, "plan.md"), join(root, "link.md"));
  const page = "```html\n<p>1</p>\n```\n```HTML \n```\n```mermaid\ngraph\n```";
  const chat = chatOf(
    [
      asks("Write it", "brief.txt", "id_rsa"),
      changes("plan.md", "gone.md", "credentials.json", "Replay.JSON", "tool.bin", "link.md"),
      changes("plan.md", "empty.md"),
      says(`[Plan](plan.md) after [the brief](${root}/uploads/brief.txt)\n${page}`),
    ],
    [
      changes("plan.md"),
      { ...changes("tool.md"), status: "declined" },
      { type: "generatedImage", path: "x.png", dataUrl: "data:image/png;base64,eA==" },
      { type: "generatedImage", path: "y.png" },
    ],
    [{ type: "commandExecution", command: "ls" }],
    [says(`The key is ${key}`)],
    [says("Still at it")],
  );
  chat.turns[4]!.status = "inProgress";

  const { chatKey, turns, assets } = await choicesOf(chat);
  expect(chatKey).toBe("device-d3941ba5fb468adc792ff2ba926c4723");
  expect(turns).toEqual([
    { id: "t1", label: "Write it", secret: false },
    { id: "t2", label: "zundra", secret: false },
    { id: "t4", label: "The key is [redacted]", secret: true },
  ]);
  expect(assets.map(({ turnId, source, name, mime }) => [turnId, source, name, mime])).toEqual([
    ["t1", "uploaded", "brief.txt", "text/plain"],
    ["t1", "generated", "plan.md", "text/markdown"],
    ["t1", "generated", "Artifact 1.html", "text/html"],
    ["t1", "generated", "Artifact 3.mmd", "text/plain"],
    ["t2", "generated", "plan.md", "text/markdown"],
    ["t2", "generated", "Image.png", "image/png"],
    ["t2", "generated", "y.png", "image/png"],
  ]);
  expect((await choicesOf(chat)).assets).toEqual(assets);
  expect(new Set(assets.map(({ id }) => id)).size).toBe(7);
});

test("a share holds what was chosen, and nothing that lay beside it", async () => {
  write("plan.md", `The plan lies in /home/ada/secret-project/plan.md`);
  const chat = chatOf(
    [
      asks("Read /home/ada/diary.md", "brief.txt"),
      { type: "commandExecution", command: "cat diary.md", aggregatedOutput: "Dear diary" },
      { type: "reasoning", text: "Dear me" },
      changes("plan.md"),
      {
        type: "webSearch",
        results: [{ url: "https://example.org/a", title: "A in /home/ada/a.md" }],
      },
      says(`[Here](plan.md) and [there](${root}/plan.md), not [this](${root}/uploads/brief.txt)`),
    ],
    [says("Something else")],
  );
  const payload = await prepare(chat, { turnIds: ["t1"], allowFork: true });
  expect(payload).toMatchObject({ title: "Notes in plan.md", kind: "c", allowFork: true });
  chat.automaticTitle = true;
  expect(await prepare(chat, { turnIds: ["t2"] })).toMatchObject({ title: "Something else" });
  const [asset, other] = payload.assets;
  expect([asset?.name, textOf(asset?.contentBase64), other]).toEqual([
    "plan.md",
    "The plan lies in plan.md",
    undefined,
  ]);
  const address = `/share-assets/${asset?.id}/plan.md`;
  const answer = `[Here](${address}) and [there](${address}), not [this](brief.txt)`;
  expect(payload.turns).toMatchObject([
    {
      messages: [{ text: "Read diary.md" }, { text: answer }],
      items: [{ text: "Read diary.md" }, { path: address }, { text: answer }],
      sources: [{ url: "https://example.org/a", title: "A in a.md" }],
    },
  ]);
  const all = JSON.stringify(payload);
  for (const hidden of ["Dear", "Something", "/home/", root, "uploads"]) {
    expect(all).not.toMatch(new RegExp(hidden));
  }
});

test("secrets are covered everywhere, or the files that hold them are refused", async () => {
  write("notes.md", `key: ${key}`);
  write("data.js", `const key = "${key}"`);
  write("page.html", '<p>Hello</p><script src="data.js"></script>');
  const chat = chatOf(
    [says(`Use ${key}`), changes("notes.md")],
    [says("Look"), changes("page.html", "data.js")],
  );
  chat.title = key;
  const review = "Review sensitive artifact content before sharing.";
  await expect(prepare(chat, { turnIds: ["t1"] })).rejects.toThrow(review);
  const page = (await choicesOf(chat)).assets.find(({ interactive }) => interactive);
  const alone: ShareSettings = { kind: "a", turnIds: ["t2"], assetIds: [page!.id] };
  await expect(prepare(chat, alone)).rejects.toThrow(review);

  const { title, turns } = await prepare(chat, { ...alone, redact: true });
  expect({ title, turns }).toMatchObject({ title: "page.html", turns: [{ messages: [] }] });

  expect(await prepare(chat, { turnIds: ["t2"], assetIds: [] })).toMatchObject({
    title: "[redacted]",
  });

  // In a conversation a page brings along only what was chosen with it.
  const chosen = { turnIds: ["t2"], assetIds: [page!.id], redact: true };
  const [bare] = (await prepare(chat, chosen)).assets;
  const frame = Buffer.from(textOf(bare?.frameContentBase64), "base64").toString();
  expect(frame).not.toContain("const key");

  const payload = await prepare(chat, { redact: true });
  const contents = payload.assets.flatMap((asset) => {
    return [textOf(asset.contentBase64), textOf(asset.frameContentBase64)];
  });
  expect(contents.join()).toContain('const key = "[redacted]"');
  expect(JSON.stringify(payload) + contents.join()).not.toContain(key);
});

test("a large text is cleaned as a whole", async () => {
  const lines = "x".repeat(99).concat("\n").repeat(1310);
  const pem = `-----BEGIN PRIVATE KEY-----\n${"MIIE\n".repeat(400)}-----END PRIVATE KEY-----\n`;
  write("log.txt", `${lines}${pem}${lines}${lines}In /home/ada/x.md`);
  const chat = chatOf([changes("log.txt")]);
  await expect(prepare(chat)).rejects.toThrow("Review sensitive");
  const [file] = (await prepare(chat, { redact: true })).assets;
  expect(textOf(file?.contentBase64)).toBe(`${lines}[redacted]\n${lines}${lines}In x.md`);
});

test("texts of Windows and of old programs are cleaned, too, and stay readable", async () => {
  const text = "Grüße aus /home/ada/Süden/x.md";
  write("new.txt", Buffer.from(`\uFEFF${text}, ${key}`, "utf16le"));
  write("old.txt", Buffer.from(text, "latin1"));
  const { assets } = await prepare(chatOf([changes("new.txt", "old.txt")]), { redact: true });
  const [made, old] = assets.map(({ contentBase64 }) => Buffer.from(contentBase64, "base64"));
  expect(made!.toString("utf16le")).toBe("\uFEFFGrüße aus x.md, [redacted]");
  expect(old!.toString("latin1")).toBe("Grüße aus x.md");
});

test("a choice that can't be shared is refused in a sentence", async () => {
  const chat = chatOf([says("a"), changes("a.md", "b.md")], [says("b".repeat(4 * 1024 * 1024))]);
  write("a.md", "a");
  write("b.md", "b");
  const { assets } = await choicesOf(chat);
  const turnIds = ["t1"];
  const cases: [Partial<ShareSettings>, string][] = [
    [{ kind: "x" as never }, "Invalid share settings."],
    [{ turnIds: "t1" as never }, "Invalid share settings."],
    [{ turnIds: [] }, "Select at least one valid turn."],
    [{ turnIds: ["t1", "t9"] }, "Select at least one valid turn."],
    [{ turnIds: ["t2"], assetIds: [assets[0]!.id] }, "Select valid shareable files."],
    [{ kind: "a", turnIds }, "Select one artifact to share."],
    [{ turnIds: ["t2"] }, "The selected transcript exceeds the share limit."],
  ];
  for (const [settings, sentence] of cases) {
    await expect(prepare(chat, settings)).rejects.toThrow(sentence);
  }

  write("a.md", Buffer.alloc(16 * 1024 * 1024 + 1));
  const offered = surroundings();
  await expect(
    prepareLocalSharePayload(chat, { kind: "c", turnIds, assetIds: [assets[0]!.id] }, offered),
  ).rejects.toThrow("Select valid shareable files.");
  write("a.md", "a");
  const resolveFile = (path: string) => {
    // Somebody changes the file right after it was found.
    if (path === join(root, "a.md")) rmSync(path, { force: true });
    return offered.resolveFile(path);
  };
  await expect(
    prepareLocalSharePayload(chat, { kind: "c", turnIds }, { ...offered, resolveFile }),
  ).rejects.toThrow("A selected share file is unavailable.");
});

test("a chat of 10,000 messages in any script is listed without holding the program", async () => {
  const chat = chatOf(
    ...Array.from({ length: 5000 }, () => [asks("Привет 👩🏽‍🚀"), says("مرحبا /home/ada/x")]),
  );
  let others = 0;
  const timer = setInterval(() => (others += 1), 1);
  const { turns } = await choicesOf(chat);
  clearInterval(timer);
  expect(turns).toHaveLength(5000);
  expect(others).toBeGreaterThan(3);
  expect(deviceShareChatKey("other")).not.toBe(deviceShareChatKey(chat.id));
});
