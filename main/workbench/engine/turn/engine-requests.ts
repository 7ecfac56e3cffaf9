import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { AcpRequest } from "../acp/acp-connection.ts";
import { acpErrorCodes, ZundraAcpError } from "../acp/acp-error.ts";
import type { EngineWork } from "./engine-work.ts";
import {
  answeredQuestions,
  formFields,
  isAccepted,
  isQuestionForm,
  validateForm,
} from "./forms.ts";
import { askPermission, cancelledPermission, rejection } from "./permission-requests.ts";
import { toolItemId } from "./tool-item.ts";

type Fields = Record<string, unknown>;

const cancelled = { action: "cancel" };
const declined = { action: "decline" };
const loopbackHosts: ReadonlySet<string> = new Set(["127.0.0.1", "localhost", "[::1]"]);

/** Answers what the engine asks over its line. `work` is missing before the prompt was sent. */
export function answerRequest(
  work: EngineWork | undefined,
  { id, method, params, signal }: AcpRequest,
): unknown {
  const isPermission = method === "session/request_permission";
  if (!isPermission && method !== "elicitation/create") {
    throw new ZundraAcpError(acpErrorCodes.unknownMethod);
  }
  const nobody = isPermission ? cancelledPermission : cancelled;
  const asked = isRecord(params) ? params : {};
  if (!work?.isActive || signal.aborted || !isOurs(work, asked.sessionId)) return nobody;
  // The engine numbers some of its questions and names others: 5 and "5" are two.
  const key = `${typeof id === "number" ? "n" : "s"}:${id}`;
  work.questions.check(key);
  if (work.input.toolsDisabled) return isPermission ? rejection(asked.options) : cancelled;
  const request = { id: key, params: asked, signal };
  return isPermission ? askPermission(work, request) : askForm(work, request);
}

const isOurs = ({ session, helpers }: EngineWork, sessionId: unknown) =>
  sessionId === session.id || helpers.has(sessionId);

interface FormRequest {
  id: string;
  params: Fields;
  signal: AbortSignal;
}

/** The user is to open an address, or to fill in a form. */
function askForm(work: EngineWork, { id, params, signal }: FormRequest): unknown {
  const { mode, message, toolCallId, requestedSchema } = params;
  const method = "mcpServer/elicitation/request";
  if (mode === "url") {
    const url = reachableAddress(params.url);
    if (!url) return declined;
    const { elicitationId } = params;
    const shown = { mode, url: url.href, serverName: url.hostname, message, elicitationId };
    const parse = (answer: RequestAnswer) =>
      isAccepted(answer) ? { action: "accept" } : refusalOf(answer);
    return work.questions.ask({ id, method, params: shown }, { parse, cancelled, signal });
  }
  const properties = mode === "form" ? formFields(requestedSchema) : undefined;
  if (!properties) return declined;
  const callId = typeof toolCallId === "string" ? toolCallId : undefined;
  const asksQuestions =
    (callId !== undefined && work.calls.get(callId)?.name === "ask_question") ||
    isQuestionForm(properties);
  const shown = {
    mode,
    message,
    requestedSchema,
    ...(asksQuestions && { toolName: "ask_question" }),
    ...(callId !== undefined && { itemId: toolItemId(work.input.turnId, callId) }),
  };
  const parse = (answer: RequestAnswer) => {
    if (!isAccepted(answer)) return refusalOf(answer);
    const content = validateForm(requestedSchema, answer.content);
    const answered = asksQuestions ? answeredQuestions(properties, content) : [];
    if (callId !== undefined && answered.length > 0) work.calls.answer(callId, answered);
    return { action: "accept", content };
  };
  return work.questions.ask({ id, method, params: shown }, { parse, cancelled, signal });
}

const refusalOf = ({ decision }: RequestAnswer) => (decision === "cancel" ? cancelled : declined);

/** Nothing that goes over the net in the clear. */
function reachableAddress(address: unknown): URL | undefined {
  if (!URL.canParse(textOf(address))) return undefined;
  const url = new URL(textOf(address));
  const isLocal = url.protocol === "http:" && loopbackHosts.has(url.hostname);
  return url.protocol === "https:" || isLocal ? url : undefined;
}
