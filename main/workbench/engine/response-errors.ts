import {
  errorMarker,
  extractResetDuration,
  zundraExecutorDiagnostic,
  type ErrorKind,
} from "@zundra/protocol/error-markers";

/**
 * The engine sends its own failures as if the model had said them, led by a warning sign. Only a text
 * that begins with the sign is taken for one, never an error that the model quotes.
 */
const warningSign = /^\s*\u26a0\ufe0f?\s*/;

const diagnosticHeader = "agent executor error:";
const streamInterruptedHeader =
  "the stream was interrupted. please continue the task you were working on.";
const quotaHeaders = [
  "individual quota reached",
  "model quota reached",
  "weekly quota reached",
  "daily quota reached",
  "usage limit reached",
  "quota reached",
  "quota exceeded",
  "quota exhausted",
  "rate limit exceeded",
  "rate limit reached",
];
const headers = [diagnosticHeader, streamInterruptedHeader, ...quotaHeaders];

/**
 * What a diagnostic is about; the first that matches counts. What goes with "stream" is looked for up to
 * the next "stream" only: a model that repeats itself for ever must not hold up the program.
 */
const diagnosticKinds: readonly (readonly [RegExp, ErrorKind])[] = [
  [
    /invalid stream chunk|iterateResponseStream|unexpected EOF|stream(?:(?!stream).)*(?:closed|reset)/i,
    "response-stream",
  ],
  [/RESOURCE_EXHAUSTED|quota|rate.?limit|\b429\b/i, "quota"],
  [/insufficient[ _-]?credits|\b402\b/i, "credits"],
  [
    /API[ _]?KEY_INVALID|api key not valid|invalid api key|UNAUTHENTICATED|\b401\b/i,
    "auth-invalid",
  ],
  [/PERMISSION_DENIED|terms of use|\b403\b/i, "model-access"],
  [/NOT_FOUND|model(?:(?!model).)*not found|\b404\b/i, "model-unavailable"],
];

/** The marker of the failure that a message reports, if that is what the message is for. */
export function zundraResponseError(text: string): string | undefined {
  if (!warningSign.test(text)) return undefined;
  const cleaned = text.replace(warningSign, "");
  if (zundraExecutorDiagnostic(text)) {
    const kind = diagnosticKinds.find(([pattern]) => pattern.test(cleaned))?.[1];
    return errorMarker(
      kind ?? "response-failed",
      kind === "quota" ? extractResetDuration(cleaned) : undefined,
    );
  }
  const lowerCase = cleaned.toLowerCase();
  if (!quotaHeaders.some((header) => lowerCase.startsWith(header))) return undefined;
  return errorMarker("subscription-quota", extractResetDuration(cleaned));
}

/** Whether the engine says that it goes on after a broken stream. */
export function isZundraStreamInterruptionNotice(text: string): boolean {
  return (
    warningSign.test(text) &&
    text.replace(warningSign, "").toLowerCase().startsWith(streamInterruptedHeader)
  );
}

const interruptionNotices =
  /\n?\u26a0\ufe0f?\s*The stream was interrupted\.\s*Please continue the task you were working on\.\s*/gi;

export function stripZundraStreamInterruption(text: string): {
  cleaned: string;
  stripped: boolean;
} {
  const cleaned = text.replace(interruptionNotices, "");
  return { cleaned, stripped: cleaned !== text };
}

/** Whether a message that begins like this may still turn out to be a notice of the engine's. */
export function possibleZundraResponseError(beginning: string): boolean {
  if (beginning.trim() !== "" && !warningSign.test(beginning)) return false;
  const cleaned = beginning.replace(warningSign, "").trimStart().toLowerCase();
  return headers.some((header) => header.startsWith(cleaned));
}
