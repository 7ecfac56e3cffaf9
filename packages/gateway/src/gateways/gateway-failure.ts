import { errorMarker, type ErrorKind, extractResetDuration } from "@zundra/protocol/error-markers";
import { BodyTooLargeError } from "@zundra/system/request-body";
import { InteractionsError, unreachable } from "../gemini/failure.ts";
import { RefusedAnswerError } from "./answer-step.ts";

/** Why a gateway has no answer, for the agent to tell its user. */
export interface GatewayFailure {
  message: string;
  /** It may go better in a moment, so the agent should try again. */
  isPassing?: boolean;
  /** The conversation has outgrown the model: agents shorten it then. */
  isTooLong?: boolean;
}

/** `hasWaited`: for the network, as long as it makes sense. */
export function gatewayFailure(error: unknown, hasWaited = false): GatewayFailure {
  const isFinal = [RefusedAnswerError, SyntaxError, BodyTooLargeError].some(
    (kind) => error instanceof kind,
  );
  if (isFinal && error instanceof Error) {
    return { message: `${errorMarker("response-failed")} ${error.message}` };
  }
  if (!(error instanceof InteractionsError)) {
    return { message: "Zundra could not process a request for a model.", isPassing: true };
  }
  const { status, code, message } = error;
  // Pages know it by its words.
  if (code === unreachable)
    return { message: `No network connection: ${message}`, isPassing: !hasWaited };
  const [, tokens, limit] = tooManyTokens.exec(message) ?? [];
  if (limit) {
    // Claude Code knows it by these words.
    return { message: `prompt is too long: ${tokens} tokens > ${limit} maximum`, isTooLong: true };
  }
  const kind = kindOf(error);
  const reset = kind === "quota" ? resetOf(error) : undefined;
  return { message: `${errorMarker(kind, reset)} ${message}`, isPassing: status >= 500 };
}

/** Claude Code puts a status before our sentence, and Codex the gateway's address after it, too. */
const wrappings = [
  /^API Error: \d+ (\[zundra:[^]*)$/,
  /^unexpected status \d+[^:]*: ([^]*), url: http:\/\/127\.0\.0\.1:[^]*$/,
];
/** What Codex says instead of our sentence. It shortens the conversation when the next message comes. */
const outOfRoom = /^Codex ran out of room in the model's context window/;

/** Why a turn failed, as the gateway told its agent. What others have said stays as it is. */
export function unwrapFailure(text: string): string {
  if (outOfRoom.test(text)) {
    return `${errorMarker("response-failed")} The conversation is too long for the model. Send your message again: it is shortened first.`;
  }
  return wrappings.reduce((words, wrapping) => wrapping.exec(words)?.[1] ?? words, text);
}

const tooManyTokens = /token count \(?(\d+)\)? exceeds .*? \(?(\d+)\)?/i;

function kindOf({ status, code }: InteractionsError): ErrorKind {
  if (status === 401 || code === "API_KEY_INVALID") return "auth-invalid";
  const kinds: Record<number, ErrorKind> = {
    402: "credits",
    403: "model-access",
    404: "model-unavailable",
    429: "quota",
  };
  return kinds[status] ?? (status >= 500 ? "response-stream" : "response-failed");
}

function resetOf({ message, retryAfterMs }: InteractionsError): string | undefined {
  return retryAfterMs ? `${Math.ceil(retryAfterMs / 1_000)}s` : extractResetDuration(message);
}
