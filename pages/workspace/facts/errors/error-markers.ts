import { extractResetDuration, parseDurationText } from "@zundra/protocol/error-markers";
import type { ErrorKind } from "@zundra/protocol/error-markers";
import { isRecord } from "@zundra/protocol/values";

/** What a failure means to the user. */
export type FeedbackKind =
  | "responseStream"
  | "scheduleParse"
  | "subscriptionQuota"
  | "quota"
  | "credits"
  | "key"
  | "modelAccess"
  | "modelUnavailable"
  | "readMissing"
  | "editConflict"
  | "scope"
  | "webBlocked"
  | "webMissing"
  | "webLimited"
  | "webFormat"
  | "webNetwork"
  | "webFailed"
  | "account"
  | "network"
  | "file"
  | "permission"
  | "component"
  | "busy"
  | "stopped"
  | "changed"
  | "handoff"
  | "general";

/** The text of any failure, without what the way to this page put before it. */
export function errorMessageText(error: unknown): string {
  const message = isRecord(error) ? error.message : error;
  if (typeof message !== "string") return "";
  return message.replace(/^Error invoking remote method '[^']*': (?:Error: )?/i, "").trim();
}

const silentMessage = new RegExp(
  "^(?:workspace identity changed|identity_changed|account changed during [^]*|" +
    "the user aborted a request|this operation was aborted|" +
    "signal is aborted without reason)\\.?$",
  "i",
);

/** Whether a failure only says that somebody gave up or signed out, which is no news to the user. */
export function isSilentError(error: unknown): boolean {
  const isAbort =
    isRecord(error) &&
    (error.silent === true || error.name === "AbortError" || error.code === "ABORT_ERR");
  return isAbort || silentMessage.test(errorMessageText(error));
}

const markedKinds = new Map<string, FeedbackKind>(
  Object.entries({
    "response-stream": "responseStream",
    "schedule-parse": "scheduleParse",
    "subscription-quota": "subscriptionQuota",
    quota: "quota",
    credits: "credits",
    "auth-invalid": "key",
    "model-access": "modelAccess",
    "model-unavailable": "modelUnavailable",
    "read-missing": "readMissing",
    "edit-conflict": "editConflict",
    scope: "scope",
    "web-blocked": "webBlocked",
    "web-missing": "webMissing",
    "web-limited": "webLimited",
    "web-format": "webFormat",
    "web-network": "webNetwork",
    "web-failed": "webFailed",
  } satisfies Partial<Record<ErrorKind, FeedbackKind>>),
);

/**
 * What services, tools and the system say, for failures that nobody marked. The first row that fits
 * decides. " … " stands for anything between.
 */
const wordedKinds: readonly (readonly [kind: FeedbackKind, ...phrases: string[]])[] = [
  ["scope", "zundra_scope|workspace_only"],
  ["handoff", "too large for a lossless handoff"],
  [
    "credits",
    "insufficient[ _-]?credits|used all available credits|\\b402\\b",
    "credits … used up|exhausted|expired",
  ],
  [
    "key",
    "api[ _]?key_invalid|api key not valid|invalid api key|configured api key|google rejected",
  ],
  ["quota", "quota|resource_exhausted|rate.?limit|\\b429\\b"],
  [
    "account",
    "not signed in|sign in to codex|no.chatgpt.login|failed to authenticate|authentication|" +
      "unauthenticated|unregistered callers|api consumer identity|\\b401\\b",
    "session … expired",
  ],
  [
    "modelAccess",
    "permission_denied|request rejected in accordance with our terms of use",
    "\\b403\\b … generativelanguage|model|policy|terms",
  ],
  [
    "network",
    "fetch failed|connection|network|econn|etimedout|enotfound|websocket|proxy|timeout|timed out|" +
      "could not be downloaded",
  ],
  ["modelUnavailable", "the model \\S+ does not exist"],
  ["file", "enoent|no longer available|does not exist", "file … missing|not found"],
  ["permission", "eacces|eperm|permission", "outside … scope|workspace", "not … allowed … folder"],
  [
    "modelUnavailable",
    "choose a verified gemini (?:flash or pro|chat) model|requires the zundra sdk runtime|" +
      "this gemini model isn.t supported",
  ],
  [
    "component",
    "zundra_runtime_required|local_native_engine_unavailable|desktop_runtime_update_required|" +
      "subscription_runtime_required|set up the zundra runtime",
    "not … qualified",
    "unsupported … version",
    "version … mismatch",
    "engine|bundle … missing",
    "runtime … prepared",
    "component … unavailable",
  ],
  ["busy", "busy|ongoing", "wait for … turn", "stop … before", "running … task"],
  ["stopped", "cancelled|canceled|interrupted|declined"],
  ["changed", "changed concurrently|conversation changed|no longer active", "request … expired"],
];

const wordings = wordedKinds.map(([kind, ...phrases]) => ({
  kind,
  phrases: phrases.map((phrase) => phrase.split(" … ").map((words) => new RegExp(words, "i"))),
}));

/** A service that refuses says "permission" too, but means nothing on this computer. */
const serviceMessage = /api error|gemini interactions api|generativelanguage|permission_denied/i;

export function parseErrorMarker(error: unknown): FeedbackKind {
  const message = errorMessageText(error);
  const marked = markedKinds.get(/^\[zundra:([a-z-]+)/.exec(message)?.[1] ?? "");
  if (marked) return marked;
  const wording = wordings.find(
    ({ kind, phrases }) =>
      phrases.some((words) => holdsInOrder(message, words)) &&
      (kind !== "permission" || !serviceMessage.test(message)),
  );
  return wording?.kind ?? "general";
}

/** Looks for one after the other, so that a long output is read once and not from every word again. */
function holdsInOrder(text: string, words: readonly RegExp[]): boolean {
  let rest = text;
  return words.every((word) => {
    const match = word.exec(rest);
    if (match) rest = rest.slice(match.index + match[0].length);
    return match !== null;
  });
}

/** When a quota is full again, as users read it. */
export function quotaResetText(error: unknown): string | undefined {
  const message = errorMessageText(error);
  const [, marked] = /^\[zundra:(?:subscription-)?quota:([^\]]*)\]/.exec(message) ?? [];
  return parseDurationText(marked ?? extractResetDuration(message) ?? "");
}

/** Whether a search says that there was nothing to find. */
export function isNoResultsText(text: string): boolean {
  return /no summary returned from generatecontent|no search results/i.test(text);
}

/**
 * Whether stopping a turn failed because it had already ended or changed. The status counts only as
 * a whole number: a port such as 54090 must not hide that the turn runs on.
 */
export function isTurnChangedError(error: unknown): boolean {
  const { code, status } = isRecord(error) ? error : {};
  const told = [code, status, errorMessageText(error)].join(" ");
  return /interrupt_turn_changed|\b409\b/i.test(told);
}
