import { questionAnswerValues } from "@zundra/protocol/questions";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import type { Deed } from "../permissions/decide.ts";
import { isSafeReadOnlyShellCommand } from "../permissions/read-only-commands.ts";
import type { EngineReply } from "./app-server-connection.ts";

type Fields = Record<string, unknown>;

/** What the tool wants to know of the user, in its own words. */
export interface EngineQuestion {
  method: string;
  params: Fields;
}

const permissions = "item/permissions/requestApproval";
const command = "item/commandExecution/requestApproval";
const fileChange = "item/fileChange/requestApproval";
const userInput = "item/tool/requestUserInput";
const elicitation = "mcpServer/elicitation/request";

const servedMethods = new Set([permissions, command, fileChange, userInput, elicitation]);

/** Why a question can't be asked of the user. */
export function refusalOf({ method, params }: EngineQuestion): string | undefined {
  if (!servedMethods.has(method)) return "This client does not provide that server-side capability";
  if (method !== elicitation || params.mode !== "openai/userVerification") return undefined;
  return "This connector requires device verification in the official Codex app. Zundra cannot issue that account proof.";
}

/** What the tool wants leave for; nothing for mere questions. */
export function deedOf(question: EngineQuestion): Deed | undefined {
  const { method, params } = question;
  if (method === command) return { kind: onlyLooks(params) ? "runReading" : "run" };
  // The leave would hold for whatever the agent does next.
  if (method === permissions || (method === fileChange && params.grantRoot)) return { kind: "run" };
  if (method === fileChange) return { kind: "change" };
  return isToolApproval(question) ? { kind: "useServer" } : undefined;
}

/** The tool hands a command to a shell. What is quoted in another way is not looked into. */
const shellCall = /^(?:\/usr)?\/bin\/(?:ba|da|z)?sh -l?c (?:'([^']*)'|([\w./-]+))$/;

function onlyLooks({ kind = "command", command: line, ...more }: Fields): boolean {
  if (kind !== "command" || typeof line !== "string") return false;
  if (more.additionalPermissions || more.networkApprovalContext) return false;
  const [, quoted, plain] = shellCall.exec(line) ?? [];
  const inner = quoted ?? plain ?? line;
  // Git runs what the repository's own settings name. In the sandbox it needs no leave for that.
  return !/\bgit\b/i.test(inner) && isSafeReadOnlyShellCommand(inner);
}

/**
 * The question as the user is to see it. A tool of the user's that may change something asks for leave with an
 * empty form; `openCalls` tells which tool it is.
 */
export function questionForUser(
  question: EngineQuestion,
  openCalls: Iterable<TurnItem>,
): EngineQuestion {
  if (!isToolApproval(question)) return question;
  const { threadId, turnId, serverName, _meta: meta } = question.params;
  const input = isRecord(meta) ? (meta.tool_params ?? {}) : {};
  const isMeant = (call: TurnItem) =>
    call.server === serverName && JSON.stringify(call.arguments) === JSON.stringify(input);
  const title = isRecord(meta) ? meta.tool_title : undefined;
  const toolName = [...openCalls].find(isMeant)?.tool ?? title;
  return {
    method: "item/tool/requestApproval",
    params: { threadId, turnId, toolName, serverName, input },
  };
}

function isToolApproval({ method, params }: EngineQuestion): boolean {
  const { _meta: meta } = params;
  return method === elicitation && isRecord(meta) && meta.codex_approval_kind === "mcp_tool_call";
}

/** The user's answer in the tool's words. Whatever is no clear yes is a no. */
export function replyTo(question: EngineQuestion, answer: RequestAnswer): EngineReply {
  const { method, params } = question;
  const { decision } = answer;
  const isAccepted = decision === "accept" || decision === "acceptForSession";
  if (method === userInput) {
    if (!isAccepted) return { refusal: "The user cancelled this request." };
    return { result: { answers: answersOf(params.questions, answer) } };
  }
  if (method === elicitation) {
    if (!isAccepted) return { result: { action: "decline" } };
    const isForSession = decision === "acceptForSession" && isToolApproval(question);
    return {
      result: {
        action: "accept",
        content: answer.content ?? {},
        ...(isForSession && { _meta: { persist: "session" } }),
      },
    };
  }
  if (method === permissions) {
    const granted = decision === "accept" ? params.permissions : {};
    return { result: { permissions: granted, scope: "turn" } };
  }
  return { result: { decision: isAccepted || decision === "cancel" ? decision : "decline" } };
}

function answersOf(questions: unknown, answer: RequestAnswer): Fields {
  const asked = Array.isArray(questions) ? questions.filter(isRecord) : [];
  return Object.fromEntries(
    asked.map(({ id }) => {
      const answers = questionAnswerValues({ id: String(id) }, { ...answer });
      return [String(id), { answers }];
    }),
  );
}
