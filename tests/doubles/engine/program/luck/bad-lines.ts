import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { privateMark } from "../record.ts";
import { longestLine } from "../wire.ts";
import type { Moment, Play } from "./moments.ts";

const update = (sessionId: string, content: object) =>
  JSON.stringify({
    jsonrpc: "2.0",
    method: "session/update",
    params: { sessionId, update: content },
  });

const said = (sessionId: string, text: string, messageId: string = randomUUID()) =>
  update(sessionId, {
    sessionUpdate: "agent_message_chunk",
    content: { type: "text", text },
    messageId,
  });

const line =
  (text: string): Play =>
  ({ wire }) =>
    wire.write(`${text}\n`);

/** A message of its own, as the engine writes it when something is wrong. */
const saying =
  (text: string): Play =>
  ({ wire, sessionId }, value) =>
    wire.write(`${said(sessionId, typeof value === "string" ? value : text)}\n`);

const question = (sessionId: string) => ({
  sessionId,
  mode: "form",
  message: "Again?",
  requestedSchema: { type: "object", properties: { again: { type: "boolean" } } },
});

/** Each field of each update in turn, with values of wrong types. */
function wrongUpdates(): object[] {
  const fields: Record<string, string[]> = {
    agent_message_chunk: ["content", "messageId"],
    agent_thought_chunk: ["content"],
    tool_call: ["toolCallId", "title", "kind", "status", "rawInput", "content", "locations"],
    tool_call_update: ["toolCallId", "status", "rawOutput", "content", "locations"],
    plan: ["entries"],
    compaction_update: ["compactionId", "status", "summary"],
    compaction_summary_chunk: ["compactionId", "content"],
    available_commands_update: ["availableCommands"],
    session_info_update: ["title"],
    usage_update: ["used", "size"],
    config_option_update: ["configOptions"],
    notice: ["severity", "title"],
    something_new: ["anything"],
  };
  const values = [undefined, null, 7, "text", [null, 7, "text"], [[]], { a: null }, -1, true];
  return Object.entries(fields).flatMap(([sessionUpdate, names]) =>
    names.flatMap((name) =>
      values.map((value) => ({
        sessionUpdate,
        toolCallId: "odd",
        compactionId: "odd",
        [name]: value,
      })),
    ),
  );
}

async function flood({ wire, sessionId }: Moment, value: unknown): Promise<void> {
  const { perSecond = 2000, seconds = 10 } = (value ?? {}) as Record<string, number>;
  const [start, all, messageId] = [performance.now(), perSecond * seconds, randomUUID()];
  for (let sent = 0; sent < all;) {
    const due = Math.min(all, ((performance.now() - start) / 1000) * perSecond);
    let text = "";
    for (; sent < due; sent += 1) text += `${said(sessionId, `${sent} `, messageId)}\n`;
    wire.write(text);
    await sleep(5);
  }
}

/** Lines that no honest engine writes, and some that are hard to take. */
export const badLines: Record<string, Play> = {
  halfLine: ({ wire, sessionId }) => {
    wire.write(said(sessionId, "cut").slice(0, 60));
    process.exit(0);
  },
  splitCharacter: async ({ wire, sessionId }) => {
    const bytes = Buffer.from(`${said(sessionId, "☃")}\n`);
    const middle = bytes.indexOf("☃") + 1;
    wire.write(bytes.subarray(0, middle));
    await sleep(30);
    wire.write(bytes.subarray(middle));
  },
  emptyLine: line(""),
  noJson: line("agy: warning: something is odd"),
  batch: line('[{"jsonrpc":"2.0","method":"session/update","params":{}}]'),
  idNull: line('{"jsonrpc":"2.0","id":null,"result":{}}'),
  resultAndError: line('{"jsonrpc":"2.0","id":1,"result":{},"error":{"code":1,"message":""}}'),
  neitherResultNorError: line('{"jsonrpc":"2.0","id":1}'),
  errorNoCode: line('{"jsonrpc":"2.0","id":1,"error":{"message":"odd"}}'),
  /** To a request that never was, and again to one that has its answer. */
  unknownAnswer: line('{"jsonrpc":"2.0","id":987654,"result":{}}'),
  lateAnswer: line('{"jsonrpc":"2.0","id":1,"result":{}}'),
  badUtf8: ({ wire, sessionId }) => {
    const bytes = Buffer.from(`${said(sessionId, "#")}\n`);
    bytes[bytes.indexOf("#")] = 0xff;
    wire.write(bytes);
  },
  /** As long as a line may be, and `value` bytes more. */
  longLine: ({ wire, sessionId }, value) => {
    const length = longestLine + Number(value ?? 1) - said(sessionId, "").length;
    wire.write(`${said(sessionId, "x".repeat(length))}\n`);
  },
  sameIdTwice: ({ wire, sessionId }) => {
    const asked = { jsonrpc: "2.0", id: 5000, method: "elicitation/create" };
    const text = `${JSON.stringify({ ...asked, params: question(sessionId) })}\n`;
    wire.write(text + text);
  },
  /** So many in one breath. */
  manyQuestions: ({ wire, sessionId }, value) =>
    wire.askAtOnce("elicitation/create", Array(Number(value ?? 65)).fill(question(sessionId))),
  /** One more than may be open at a time, and so short that they arrive in one piece. */
  manyCalls: ({ wire }, value) =>
    wire.askAtOnce(
      "odd/call",
      Array.from({ length: Number(value ?? 129) }, () => ({})),
    ),
  flood,
  wrongTypes: ({ wire, sessionId }) =>
    wire.write(
      wrongUpdates()
        .map((content) => `${update(sessionId, content)}\n`)
        .join(""),
    ),
  foreignUpdates: ({ wire }) => wire.write(`${said(randomUUID(), privateMark)}\n`),
  lateUpdates: ({ wire, sessionId }) => wire.write(`${said(sessionId, privateMark)}\n`),
  executorError: saying(`⚠️ Agent executor error: 500 INTERNAL ${privateMark}`),
  quota: saying("⚠️ Weekly quota reached. Resets in 3h5m."),
  interrupted: saying(
    "So far ⚠️ The stream was interrupted. Please continue the task you were working on. and on",
  ),
};
