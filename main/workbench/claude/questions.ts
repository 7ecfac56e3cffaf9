import { resolve } from "node:path";
import { t } from "@zundra/localization/strings";
import { questionAnswerValues } from "@zundra/protocol/questions";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { ownToolName } from "@zundra/protocol/tool-names";
import { isRecord } from "@zundra/protocol/values";
import type { RuntimeRequest } from "../contracts/runtime-contract.ts";
import type { Deed } from "../permissions/decide.ts";
import { ownToolDeed } from "../permissions/own-tool-deeds.ts";
import { isSafeReadOnlyShellCommand } from "../permissions/read-only-commands.ts";
import { checkClaudeReadOnlyTool } from "../permissions/read-only-guard.ts";

type Fields = Record<string, unknown>;

/** What Claude Code wants to know of the user, in its own words. */
export interface ClaudeQuestion {
  id: string;
  subtype: string;
  request: Fields;
}

/** An answer in the tool's words. */
export type ClaudeReply = { response: Fields } | { error: string };

const questionTool = "AskUserQuestion";
/** Asks a tool server of the user's for whatever the agent names, and that can carry data away. */
export const resourceTool = "ReadMcpResourceTool";
const declined = "The user declined this tool request.";

const inputOf = ({ request }: ClaudeQuestion) => (isRecord(request.input) ? request.input : {});
const toolOf = ({ request }: ClaudeQuestion) =>
  typeof request.tool_name === "string" ? request.tool_name : "";
const questionsOf = (question: ClaudeQuestion) => {
  const { questions } = inputOf(question);
  return Array.isArray(questions) ? questions.filter(isRecord) : [];
};

const allow = (input: Fields): ClaudeReply => ({
  response: { behavior: "allow", updatedInput: input },
});
const deny = (message: string): ClaudeReply => ({ response: { behavior: "deny", message } });

/** What nobody need be asked about, as it can't be; nothing for all else. */
export function refusalOf(question: ClaudeQuestion, mayOnlyLook: boolean): ClaudeReply | undefined {
  const { subtype } = question;
  if (subtype === "elicitation") return undefined;
  if (subtype !== "can_use_tool") {
    return { error: "This control request is not supported by Zundra." };
  }
  if (!mayOnlyLook) return undefined;
  const { allowed, reason } = checkClaudeReadOnlyTool(toolOf(question), inputOf(question));
  return allowed ? undefined : deny(reason ?? "This tool is disabled in read-only mode.");
}

const writtenFile: Readonly<Record<string, string>> = {
  Edit: "file_path",
  MultiEdit: "file_path",
  Write: "file_path",
  NotebookEdit: "notebook_path",
};
/** What they do is asked for by itself, or looked up. */
const lookingTools: ReadonlySet<string> = new Set(["Agent", "Task", "ToolSearch", "WebSearch"]);

/** What the tool wants leave for; nothing for mere questions. */
function deedOf(question: ClaudeQuestion, cwd: string): Deed | undefined {
  const [tool, input] = [toolOf(question), inputOf(question)];
  if (question.subtype === "elicitation" || tool === questionTool) return undefined;
  const ownTool = tool.startsWith("mcp__") ? ownToolName(tool) : undefined;
  if (ownTool !== undefined) return ownToolDeed(ownTool, input);
  if (tool.startsWith("mcp__") || tool === resourceTool) return { kind: "useServer" };
  const file = writtenFile[tool];
  if (file !== undefined) {
    // On "edit" the tool asks about no others.
    return { kind: "change", paths: [resolve(cwd, String(input[file]))], isGuarded: true };
  }
  // In the chat's folders it reads unasked.
  if (/^(?:Read|Glob|Grep|LS)$/.test(tool)) return { kind: "readElsewhere" };
  if (tool === "WebFetch") return { kind: "openTold", addresses: [String(input.url)] };
  if (lookingTools.has(tool)) return { kind: "toolLook" };
  if (isOurs(question.request.decision_reason)) return { kind: "runBrought" };
  const onlyLooks = tool === "Bash" && isSafeReadOnlyShellCommand(input.command);
  return { kind: onlyLooks ? "runReading" : "run" };
}

/** The question as the user gets it. */
export function requestForUser(question: ClaudeQuestion, cwd: string): RuntimeRequest {
  const { id, subtype, request } = question;
  if (subtype === "elicitation") {
    const { mcp_server_name: serverName, message, mode, url, requested_schema } = request;
    const params = { serverName, message, mode, url, requestedSchema: requested_schema };
    return { id, method: "mcpServer/elicitation/request", params };
  }
  const input = inputOf(question);
  const isQuestion = toolOf(question) === questionTool;
  const deed = deedOf(question, cwd);
  return {
    id,
    ...(deed && { deed }),
    method: isQuestion ? "item/tool/requestUserInput" : "item/tool/requestApproval",
    params: {
      toolName: toolOf(question),
      input,
      reason: reasonOf(question),
      command: input.command,
      cwd,
      // By these the transcript finds the call, and the helper that made it.
      itemId: request.tool_use_id,
      ...(request.agent_id !== undefined && { childThreadId: request.agent_id }),
      ...(isQuestion && {
        questions: questionsOf(question).map((asked, index) => ({
          ...asked,
          id: `q${index}`,
          isOther: true,
          options: Array.isArray(asked.options) ? asked.options : [],
        })),
      }),
    },
  };
}

/** The tool repeats what the program's own look at a call has found. */
const isOurs = (reason: unknown) => reason === t("local.permission.gitPrograms");

/** Why the tool asks, where it says more than what it asks for. */
function reasonOf(question: ClaudeQuestion): unknown {
  const { description, decision_reason: reason } = question.request;
  const { command, file_path: file } = inputOf(question);
  const isRepeated = [command, file].some(
    (text) => typeof text === "string" && text.endsWith(String(description)),
  );
  if (isOurs(reason)) return undefined;
  return reason ?? (isRepeated ? undefined : description);
}

/** The user's answer in the tool's words. Whatever is no clear yes is a no. */
export function replyTo(question: ClaudeQuestion, answer: RequestAnswer): ClaudeReply {
  const { decision } = answer;
  const isRefused = decision === "decline" || decision === "cancel";
  const isAccepted = decision === "accept" || decision === "acceptForSession";
  if (question.subtype === "elicitation") {
    if (!isAccepted) return { response: { action: decision === "cancel" ? "cancel" : "decline" } };
    return { response: { action: "accept", content: answer.content ?? {} } };
  }
  if (toolOf(question) !== questionTool) {
    return isAccepted ? allow(inputOf(question)) : deny(declined);
  }
  const answers = questionsOf(question).map((asked, index) => ({
    question: String(asked.question),
    given: questionAnswerValues({ id: `q${index}` }, { ...answer }).filter((text) => text.trim()),
  }));
  const isAnswered = answers.length > 0 && answers.every(({ given }) => given.length > 0);
  if (isRefused || !(isAccepted || isAnswered)) return deny(declined);
  const texts = answers.map(({ question: text, given }) => [text, given.join(", ")]);
  return allow({ ...inputOf(question), answers: Object.fromEntries(texts) });
}
