import { questionAnswerValues } from "@zundra/protocol/questions";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { isRecord } from "@zundra/protocol/values";
import type { RuntimeRequest } from "../contracts/runtime-contract.ts";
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

/** What the program answers by itself, without the user; nothing for what is for them. */
export function replyAtOnce(
  question: ClaudeQuestion,
  mayOnlyLook: boolean,
): ClaudeReply | undefined {
  const { subtype } = question;
  if (subtype === "elicitation") return undefined;
  if (subtype !== "can_use_tool") {
    return { error: "This control request is not supported by Zundra." };
  }
  if (!mayOnlyLook) return undefined;
  const input = inputOf(question);
  const { allowed, reason, isQuestion } = checkClaudeReadOnlyTool(toolOf(question), input);
  if (!allowed) return deny(reason ?? "This tool is disabled in read-only mode.");
  return isQuestion ? undefined : allow(input);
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
  return {
    id,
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

/** Why the tool asks, where it says more than what it asks for. */
function reasonOf(question: ClaudeQuestion): unknown {
  const { description, decision_reason: reason } = question.request;
  const { command, file_path: file } = inputOf(question);
  const isRepeated = [command, file].some(
    (text) => typeof text === "string" && text.endsWith(String(description)),
  );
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
