import { isRecord } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

/** Done by a helper: the id of the call that began its work. */
interface ByHelper {
  helper?: string;
}

export type SaidBlock =
  | { type: "text" | "reasoning"; text: string }
  | { type: "call"; id: string; name: string; input: Fields };

export interface CallResult {
  callId: string;
  content: unknown;
  isError: boolean;
  /** What the tool itself gave, beside what the model reads of it. */
  details: Fields;
  /** The user, or whoever decides for them, has refused the call. */
  isRefused: boolean | undefined;
}

/** What Claude Code tells while it works, as far as the program has a use for it. */
export type ClaudeNews =
  /** What the tool has to offer, or why it doesn't begin. */
  | { type: "initialized"; answer: Fields; error?: string }
  | { type: "session"; sessionId: string; failedServers: string[] }
  /** Tool servers that have failed, or not yet answered. */
  | { type: "silent-servers"; names: string[] }
  | { type: "state"; isIdle: boolean }
  /** `isOffline`: nobody answered at all. */
  | { type: "retry"; isOffline: boolean }
  | { type: "compacted"; id: string }
  /** An answer begins; it has cost this much to ask for it. */
  | ({ type: "message"; messageId: string; usage: Fields } & ByHelper)
  /** Tokens of the answer that is being written. */
  | ({ type: "usage"; usage: Fields } & ByHelper)
  | ({ type: "piece"; index: number; kind: "text" | "reasoning"; text: string } & ByHelper)
  /** A call whose arguments are still being written. */
  | ({ type: "call-begun"; id: string; name: string } & ByHelper)
  /** Blocks of an answer, each told once, when it is whole. */
  | ({ type: "said"; id: string; messageId: string; blocks: SaidBlock[] } & ByHelper)
  | ({ type: "results"; results: CallResult[] } & ByHelper)
  /** Work of a helper. */
  | {
      type: "task";
      taskId: string;
      callId: string | undefined;
      description: string | undefined;
      state: "started" | "completed" | "failed" | "stopped";
      summary: string | undefined;
    }
  | { type: "question"; id: string; subtype: string; request: Fields }
  | { type: "question-withdrawn"; id: string }
  | {
      type: "result";
      isError: boolean;
      text: string | undefined;
      errors: string[];
      usage: Fields | undefined;
      subtype: string | undefined;
    };

export type ClaudeResult = Extract<ClaudeNews, { type: "result" }>;

export const initializeId = "zundra_initialize";
/** Asks how the tool servers are. */
export const serversId = "zundra_servers";

const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);
const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});
const recordsIn = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

/** Reads one message. Whatever the program has no use for, or can't understand, gives nothing. */
export function readClaudeNews(message: unknown): ClaudeNews | undefined {
  if (!isRecord(message)) return undefined;
  const reader = readers.get(textOf(message.type) ?? "");
  return reader?.(message);
}

const helperOf = ({ parent_tool_use_id: helper }: Fields): ByHelper =>
  typeof helper === "string" ? { helper } : {};

const readers: ReadonlyMap<string, (message: Fields) => ClaudeNews | undefined> = new Map([
  [
    "control_response",
    ({ response }) => {
      const { request_id: id, subtype, error, response: given } = fieldsOf(response);
      const answer = fieldsOf(given);
      if (id === serversId) {
        const names = serversThatAre(["failed", "pending"], answer.mcpServers);
        return { type: "silent-servers", names };
      }
      if (id !== initializeId) return undefined;
      const isRefused = subtype === "error";
      return { type: "initialized", answer, ...(isRefused && { error: textOf(error) ?? "" }) };
    },
  ],
  ["system", readSystem],
  ["stream_event", readStreamEvent],
  [
    "assistant",
    (message) => {
      const { id, model, content } = fieldsOf(message.message);
      // The tool's own words about a failure, which its result tells, too.
      if (model === "<synthetic>") return undefined;
      const messageId = textOf(id) ?? "";
      const blocks = recordsIn(content).flatMap(readBlock);
      const uuid = textOf(message.uuid) ?? crypto.randomUUID();
      return { type: "said", id: uuid, messageId, blocks, ...helperOf(message) };
    },
  ],
  ["user", readResults],
  [
    "control_request",
    ({ request_id: id, request }) => {
      const fields = fieldsOf(request);
      if (typeof id !== "string") return undefined;
      return { type: "question", id, subtype: textOf(fields.subtype) ?? "", request: fields };
    },
  ],
  [
    "control_cancel_request",
    ({ request_id: id }) =>
      typeof id === "string" ? { type: "question-withdrawn", id } : undefined,
  ],
  [
    "result",
    ({ is_error: isError, result, errors, usage, subtype }) => ({
      type: "result",
      isError: isError === true,
      text: textOf(result),
      errors: Array.isArray(errors) ? errors.filter((error) => typeof error === "string") : [],
      usage: isRecord(usage) ? usage : undefined,
      subtype: textOf(subtype),
    }),
  ],
]);

function readSystem(message: Fields): ClaudeNews | undefined {
  switch (message.subtype) {
    case "init":
      return readSession(message);
    case "session_state_changed":
      return { type: "state", isIdle: message.state === "idle" };
    case "api_retry":
      return { type: "retry", isOffline: message.error_status === null };
    case "compact_boundary":
      return { type: "compacted", id: textOf(message.uuid) ?? crypto.randomUUID() };
    case "task_started":
    case "task_notification":
      return readTask(message);
    default:
      return undefined;
  }
}

function readSession({ session_id: sessionId, mcp_servers: servers }: Fields) {
  if (typeof sessionId !== "string") return undefined;
  return {
    type: "session",
    sessionId,
    failedServers: serversThatAre(["failed"], servers),
  } as const;
}

const serversThatAre = (states: readonly unknown[], servers: unknown) =>
  recordsIn(servers).flatMap(({ name, status }) =>
    states.includes(status) ? (textOf(name) ?? []) : [],
  );

const agentTasks = ["local_agent", "local_workflow", "agent"];

/** Helpers, and what else works on beside the agent. Commands that do are no work of an agent. */
function readTask(message: Fields): ClaudeNews | undefined {
  const { task_id: taskId, task_type: kind, status, subtype } = message;
  if (typeof taskId !== "string") return undefined;
  const isAgent = kind === undefined || agentTasks.some((name) => name === kind);
  const ending = ["completed", "failed", "stopped"].find((name) => name === status);
  const state = subtype === "task_started" ? "started" : ending;
  if (!isAgent || !state) return undefined;
  return {
    type: "task",
    taskId,
    callId: textOf(message.tool_use_id),
    description: textOf(message.description),
    state: state as "started" | "completed" | "failed" | "stopped",
    summary: textOf(message.summary),
  };
}

function readStreamEvent(message: Fields): ClaudeNews | undefined {
  const event = fieldsOf(message.event);
  const by = helperOf(message);
  const index = typeof event.index === "number" ? event.index : 0;
  switch (event.type) {
    case "message_start": {
      const { id, usage } = fieldsOf(event.message);
      const messageId = textOf(id) ?? crypto.randomUUID();
      return { type: "message", messageId, usage: fieldsOf(usage), ...by };
    }
    case "message_delta":
      return isRecord(event.usage) ? { type: "usage", usage: event.usage, ...by } : undefined;
    case "content_block_start": {
      const { type, id, name } = fieldsOf(event.content_block);
      if (type !== "tool_use" || typeof id !== "string") return undefined;
      return { type: "call-begun", id, name: textOf(name) ?? "", ...by };
    }
    case "content_block_delta": {
      const { type, text, thinking } = fieldsOf(event.delta);
      if (type === "text_delta" && typeof text === "string") {
        return { type: "piece", index, kind: "text", text, ...by };
      }
      if (type !== "thinking_delta" || typeof thinking !== "string") return undefined;
      return { type: "piece", index, kind: "reasoning", text: thinking, ...by };
    }
    default:
      return undefined;
  }
}

function readBlock({ type, text, thinking, id, name, input }: Fields): SaidBlock[] {
  if (type === "text") return [{ type: "text", text: textOf(text) ?? "" }];
  if (type === "thinking") return [{ type: "reasoning", text: textOf(thinking) ?? "" }];
  if (type !== "tool_use" || typeof id !== "string") return [];
  return [{ type: "call", id, name: textOf(name) ?? "", input: fieldsOf(input) }];
}

function readResults(message: Fields): ClaudeNews | undefined {
  const { content } = fieldsOf(message.message);
  const decisions = recordsIn(message.tool_result_meta);
  const results = recordsIn(content).flatMap(({ type, tool_use_id: callId, ...result }) => {
    if (type !== "tool_result" || typeof callId !== "string") return [];
    const meta = decisions.find(({ id }) => id === callId);
    const { decision } = fieldsOf(meta?.permission_decision);
    return {
      callId,
      content: result.content,
      isError: result.is_error === true,
      details: fieldsOf(message.tool_use_result),
      isRefused: typeof decision === "string" ? decision !== "accept" : undefined,
    };
  });
  return results.length > 0 ? { type: "results", results, ...helperOf(message) } : undefined;
}
