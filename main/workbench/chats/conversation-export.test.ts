import {
  chmodSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type ExportOptions, writeConversationExport } from "./conversation-export.ts";
import { renderConversationExport } from "./conversation-text.ts";

let root: string;
let target: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "export-"));
  target = join(root, "chat.md");
  writeFileSync(join(root, "source"), "content");
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const fileOf = (id: string, name: string): ChatAttachment => ({
  id,
  name,
  path: join(root, "source"),
  kind: "file",
  size: 7,
});

function chatOf(...attachments: ChatAttachment[]): ChatRecord {
  const items = [
    { id: "q", type: "userMessage", text: "Question", attachments },
    { id: "t", type: "commandExecution", command: "secret" },
    { id: "a", type: "agentMessage", text: "Answer" },
  ];
  const turns = [{ id: "t", status: "completed", startedAt: "2026-01-01", model: "m", items }];
  return { title: "A\r\ntitle", turns } as unknown as ChatRecord;
}

const exportTo = (chat: ChatRecord, options: Partial<ExportOptions> = {}, validate = () => true) =>
  writeConversationExport(chat, target, { format: "markdown", ...options }, validate);

test("a conversation is written as Markdown or JSON, with the chosen attachments beside it", () => {
  const chat = chatOf(fileOf("1", "a [b]:c.txt"), fileOf("2", "left\nout"));
  expect(exportTo(chat, { attachmentIds: ["1"] })).toEqual({ path: target, attachments: 1 });
  const folder = readdirSync(root).find((name) => /^chat\.assets-[0-9a-f]{8}$/.test(name)) ?? "";
  expect(readFileSync(join(root, folder, "1-a [b]_c.txt"), "utf8")).toBe("content");
  expect(readFileSync(target, "utf8")).toBe(
    "# A title\n\n## You · 2026-01-01\n\nQuestion\n\n" +
      `- [a \\[b\\]:c.txt](<${folder}/1-a%20%5Bb%5D_c.txt>)\n- Attachment: left out\n\n` +
      "## Assistant · 2026-01-01\n\nAnswer\n\n\n",
  );
  expect(JSON.parse(renderConversationExport(chat, "json"))).toEqual({
    version: 1,
    title: "A\r\ntitle",
    messages: [
      {
        role: "user",
        text: "Question",
        at: "2026-01-01",
        attachments: [{ name: "a [b]:c.txt" }, { name: "left\nout" }],
      },
      { role: "assistant", text: "Answer", at: "2026-01-01", agent: "zundra", model: "m" },
    ],
  });
  expect(renderConversationExport({ ...chat, title: "T", turns: [] }, "markdown")).toBe(
    "# T\n\n\n",
  );
});

test("an earlier export keeps its permissions, and a new one is the owner's alone", () => {
  exportTo(chatOf());
  expect(statSync(target).mode & 0o777).toBe(0o600);
  chmodSync(target, 0o644);
  exportTo(chatOf());
  expect(statSync(target).mode & 0o777).toBe(0o644);
});

test.each<[string, () => unknown]>([
  [
    "Choose a different export filename.",
    () => ((target = join(root, "Replay.json")), exportTo(chatOf())),
  ],
  ["Choose a regular file for export.", () => (symlinkSync("source", target), exportTo(chatOf()))],
  ["Invalid export options.", () => exportTo(chatOf(), { format: "pdf" as "json" })],
  [
    "An export attachment is no longer available.",
    () => exportTo(chatOf(), { attachmentIds: ["1"] }),
  ],
  [
    "Ambiguous attachment identity.",
    () => exportTo(chatOf(fileOf("1", "a"), { ...fileOf("1", "a"), path: "/b" })),
  ],
  [
    "A selected attachment is unavailable for export.",
    () => exportTo(chatOf(fileOf("1", "a")), { attachmentIds: ["1"] }, () => false),
  ],
])("refuses: %s", (message, attempt) => {
  expect(attempt).toThrow(message);
  expect(
    readdirSync(root).filter((name) => name !== "source" && join(root, name) !== target),
  ).toEqual([]);
});

test("what changes while the export runs stays as it is, and the export leaves nothing behind", () => {
  const chat = chatOf(fileOf("1", "a"));
  Object.defineProperty(chat, "title", {
    get() {
      writeFileSync(target, "theirs");
      return "Title";
    },
  });
  expect(() => exportTo(chat, { attachmentIds: ["1"] })).toThrow("The export destination changed.");
  const vanishing = () => {
    rmSync(join(root, "source"));
    return true;
  };
  expect(() => exportTo(chatOf(fileOf("1", "a")), { attachmentIds: ["1"] }, vanishing)).toThrow(
    "A selected attachment is unavailable for export.",
  );
  expect([readFileSync(target, "utf8"), readdirSync(root)]).toEqual(["theirs", ["chat.md"]]);
});
