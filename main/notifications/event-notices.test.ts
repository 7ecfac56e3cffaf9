import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { AttentionNotice } from "@zundra/protocol/session";
import { beforeEach, expect, test } from "vitest";
import { type AttentionOptions, ZundraAttention } from "./event-notices.ts";

let shown: AttentionNotice[];
let unread: string[];

beforeEach(() => {
  shown = [];
  unread = [];
});

const makeAttention = (options: Partial<AttentionOptions> = {}) =>
  new ZundraAttention({
    isReading: () => false,
    enabled: () => true,
    whileReading: () => false,
    previews: () => true,
    chatTitle: () => "Trip",
    markUnread: (chatId) => unread.push(chatId) > 0,
    show: (notice) => shown.push(notice),
    ...options,
  });

const chat = { id: "c", agent: "claude" } as ChatSummary;
const updated = (turn: Partial<TurnRecord>) => {
  const whole = { id: "t", startedAt: "1", items: [], ...turn } as unknown as TurnRecord;
  return { type: "chat-updated", chatId: "c", chat, turn: whole } as const;
};
const request = (method: string, params: Record<string, unknown> = {}) => {
  const asked: PendingRequest = { id: "r", chatId: "c", method, params };
  return { type: "request", request: asked } as const;
};
const approval = request("item/commandExecution/requestApproval", { command: "npm  test" });

test("the end of a turn calls the user once, whatever becomes of the turn later", () => {
  const attention = makeAttention();
  attention.handle(updated({ status: "completed" }));
  attention.handle(updated({ id: "draft-1", status: "starting" }));
  attention.handle(updated({ status: "completed" }));
  attention.handle(updated({ status: "completed", bookmarked: true }));
  attention.handle(updated({ startedAt: "2", status: "inProgress" }));
  attention.handle(updated({ startedAt: "2", status: "interrupted" }));
  expect(shown).toEqual([
    {
      id: "turn:c:t:completed",
      target: { chatId: "c", kind: "completed", turnId: "t" },
      agent: "claude",
      chatTitle: "Trip",
    },
  ]);
  expect(unread).toEqual(["c"]);
});

const refuse = () => {
  throw new Error("The disk is full.");
};
test.each<[string, Partial<AttentionOptions>, { notices: number; marks: number }]>([
  ["in front of the user", { isReading: () => true }, { notices: 0, marks: 0 }],
  [
    "in front of a user who wants all",
    { isReading: () => true, whileReading: () => true },
    { notices: 1, marks: 0 },
  ],
  ["of a kind that is switched off", { enabled: () => false }, { notices: 0, marks: 1 }],
  ["archived", { markUnread: () => false }, { notices: 0, marks: 0 }],
  ["impossible to mark", { markUnread: refuse }, { notices: 1, marks: 0 }],
])("a chat that is %s gets what it should", (_name, options, { notices, marks }) => {
  makeAttention(options).handle(approval);
  expect([shown.length, unread.length]).toEqual([notices, marks]);
});

const item = (type: string, more: object = {}) => ({ id: "i", type, ...more });
const answer = item("agentMessage", { text: "**Done**, see [this](a)." });
const changed = (...paths: string[]) =>
  item("fileChange", { changes: paths.map((path) => ({ path })) });
const key = (name: string, params?: Record<string, string | number>) => ({
  key: `notifications.${name}`,
  ...(params && { params }),
});

test.each<[string, Partial<TurnRecord>, Partial<AttentionNotice>, Partial<AttentionNotice>]>([
  ["an answer", { items: [answer] }, { body: { text: "Done, see this." } }, {}],
  [
    "a file",
    { items: [changed("/a/b.ts")] },
    {
      subtitle: key("completed.filesOne", { file: "b.ts" }),
      body: key("completed.filesBodyOne", { file: "b.ts" }),
    },
    {},
  ],
  [
    "files and words",
    { items: [changed("/a/b.ts", "/a/c.ts"), answer] },
    { subtitle: key("completed.filesMany", { count: 2 }), body: { text: "Done, see this." } },
    {},
  ],
  [
    "names in an answer",
    { items: [item("agentMessage", { text: "_Wrote_ my_data.json and `__init__.py`." })] },
    { body: { text: "Wrote my_data.json and __init__.py." } },
    {},
  ],
  [
    "a known failure",
    { status: "failed", error: "[zundra:quota:2h] Slow down." },
    { body: { key: "feedback.quota.title" } },
    { body: { key: "feedback.quota.title" } },
  ],
  [
    "any failure",
    { status: "failed", error: "No such file:\n/my_project/__main__.py" },
    { body: { text: "No such file: /my_project/__main__.py" } },
    {},
  ],
])("a notice of %s tells what came out, if it may", (_name, turn, open, discreet) => {
  for (const previews of [true, false]) {
    const attention = makeAttention({ previews: () => previews });
    attention.handle(updated({ status: "inProgress" }));
    attention.handle(updated({ status: "completed", ...turn }));
  }
  expect(shown).toMatchObject([{ chatTitle: "Trip", ...open }, discreet]);
  expect(Object.keys(shown[1] ?? {})).not.toContain("chatTitle");
  expect(shown[1]?.body).toEqual(discreet.body);
});

test("a notice of many files names the first", () => {
  const files = Array.from({ length: 400 }, (_, index) => `/a/file-${index}.ts`);
  const attention = makeAttention();
  attention.handle(updated({ status: "inProgress" }));
  attention.handle(updated({ status: "completed", items: [changed(...files)] }));
  expect(JSON.stringify(shown[0]?.body)).toMatch(/^.{0,300}…"}}$/);
});

const questions = (...texts: string[]) =>
  request("item/tool/requestUserInput", { questions: texts.map((question) => ({ question })) });

test.each([
  [
    "a command",
    approval,
    key("approval.commandPreview", { command: "npm test" }),
    key("approval.command"),
  ],
  [
    "a tool's command",
    request("item/tool/requestApproval", { toolName: "Bash", input: { command: "ls" } }),
    key("approval.commandPreview", { command: "ls" }),
    key("approval.command"),
  ],
  [
    "files",
    request("applyPatchApproval", { changes: { "/x/a": {}, "/x/b": {}, "/x/c": {} } }),
    key("approval.fileMany", { first: "a", second: "b", count: 1 }),
    key("approval.files"),
  ],
  [
    "a tool",
    request("item/tool/requestApproval", { toolName: "mcp__zundra_tools__make_image" }),
    key("approval.toolPreview", { tool: "make_image" }),
    undefined,
  ],
  ["another chat", request("peer/coordination/requestApproval"), undefined, undefined],
  [
    "a question",
    questions("Overwrite my_data.json and __init__.py?"),
    { text: "Overwrite my_data.json and __init__.py?" },
    undefined,
  ],
  ["questions", questions("A?", "B?"), { text: "A?" }, key("question.count", { count: 2 })],
])("a request about %s tells what it wants, if it may", (_name, event, open, discreet) => {
  for (const previews of [true, false]) makeAttention({ previews: () => previews }).handle(event);
  expect(shown.map(({ body }) => body)).toEqual([open, discreet]);
  const kind = event.request.method === "item/tool/requestUserInput" ? "question" : "approval";
  expect(shown[0]).toMatchObject({
    id: "request:r",
    target: { chatId: "c", kind, requestId: "r" },
  });
});
