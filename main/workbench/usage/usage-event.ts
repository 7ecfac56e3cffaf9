import { legacyZundra } from "@zundra/protocol/engine-identity";
import { isRecord } from "@zundra/protocol/values";
import { sha256 } from "@zundra/system/sha256";
import { tokens, type UsageCounters } from "./usage-counters.ts";
import { iso, safeLabel } from "./usage-labels.ts";

export const AGENTS = ["zundra", "codex", "claude", legacyZundra.agent] as const;
export const PROVIDERS = ["google", "openai", "anthropic", "unknown"] as const;
const ORIGINS = ["workspace", "native"] as const;
const KINDS = ["turn", "request", "media", "activity"] as const;
const STATUSES = ["completed", "failed", "cancelled", "unknown"] as const;
const TRANSPORTS = ["sdk", "cli", "acp", "remote", "app-server", "gateway"] as const;
const TOKEN_SCOPES = ["main-loop", "whole-tree", "request", "unknown"] as const;
const BILLINGS = [
  "google-subscription",
  "zundra-credits",
  "google-api",
  "codex-account",
  "openai-api",
  "claude-account",
  "anthropic-api",
  "unknown",
] as const;

/** Whether our own chats used something, or an agent tool outside of them. */
export type UsageOrigin = (typeof ORIGINS)[number];

/** One use of an agent, as it happened. */
export interface UsageRecordInput {
  /** Names this use within its origin. Recorded again, it updates the same event. */
  sourceId: string;
  sessionId: string;
  /** The session as the ledger stores it, for who knows only that. */
  sessionKey?: string | undefined;
  origin: UsageOrigin;
  agent: string;
  kind: (typeof KINDS)[number];
  /** "interrupted" counts as "cancelled". */
  status: string;
  occurredAt: string;
  startedAt?: string | undefined;
  provider?: string | undefined;
  billing?: string | undefined;
  transport?: string | undefined;
  /** What the counters cover. */
  tokenScope?: string | undefined;
  /** "activity": the tokens are counted elsewhere. */
  accounting?: string | undefined;
  model?: string | undefined;
  /** The feature that used the agent. */
  surface?: string | undefined;
  tokens?: UsageCounters | undefined;
  /** The running total that the counters were taken from. */
  counter?:
    { meterId: string; baseline?: UsageCounters | undefined; total: UsageCounters } | undefined;
}

/** An entry of the ledger. It tells nobody who or what was talked about: ids are kept as digests alone. */
export interface UsageEvent {
  id: string;
  origin: UsageOrigin;
  agent: (typeof AGENTS)[number];
  provider: (typeof PROVIDERS)[number];
  billing: (typeof BILLINGS)[number];
  session: string;
  kind: (typeof KINDS)[number];
  occurredAt: string;
  status: (typeof STATUSES)[number];
  startedAt?: string;
  model?: string;
  surface?: string;
  transport?: (typeof TRANSPORTS)[number];
  tokens?: UsageCounters;
  tokenScope: (typeof TOKEN_SCOPES)[number];
  accounting: "include" | "activity";
  counter?: { meter: string; baseline?: UsageCounters; total: UsageCounters };
}

export const usageHash = (text: string): string => sha256(text);

export function usageEventId(origin: UsageOrigin, sourceId: string): string {
  return usageHash(`${origin}\0${sourceId}`);
}

/** Fails for what is no use of an agent; details that we don't know are left out. */
export function usageEvent(input: UsageRecordInput): UsageEvent {
  const { sourceId, sessionId, sessionKey } = input;
  const occurredAt = iso(input.occurredAt);
  const origin = oneOf(ORIGINS, input.origin);
  const agent = oneOf(AGENTS, input.agent);
  const kind = oneOf(KINDS, input.kind);
  if (!occurredAt || !origin || !agent || !kind || !isId(sourceId) || !isId(sessionId)) {
    throw new Error("This usage record is incomplete.");
  }
  const status = oneOf(STATUSES, input.status === "interrupted" ? "cancelled" : input.status);
  if (!status) throw new Error("This usage outcome is unavailable.");
  const startedAt = iso(input.startedAt);
  return withoutGaps({
    id: usageEventId(origin, sourceId),
    origin,
    agent,
    provider: oneOf(PROVIDERS, input.provider) ?? "unknown",
    billing: oneOf(BILLINGS, input.billing) ?? "unknown",
    session: isHash(sessionKey) ? sessionKey : usageHash(`${origin}\0${sessionId}`),
    kind,
    occurredAt,
    status,
    startedAt: startedAt && startedAt <= occurredAt ? startedAt : undefined,
    model: safeLabel(input.model),
    surface: safeLabel(input.surface),
    transport: oneOf(TRANSPORTS, input.transport),
    tokens: tokens(input.tokens),
    tokenScope: oneOf(TOKEN_SCOPES, input.tokenScope) ?? "unknown",
    accounting: input.accounting === "activity" ? "activity" : "include",
    counter: storedCounter(origin, input.counter),
  });
}

function storedCounter(origin: UsageOrigin, counter: unknown): UsageEvent["counter"] {
  if (!isRecord(counter) || typeof counter.meterId !== "string") return undefined;
  const total = tokens(counter.total);
  const baseline = tokens(counter.baseline);
  const meter = usageHash(`${origin}\0${counter.meterId}`);
  return total && withoutGaps({ meter, baseline, total });
}

/** Whether an entry of a file is one of ours. */
export function isStoredEvent(value: unknown): value is UsageEvent {
  return (
    isRecord(value) &&
    isHash(value.id) &&
    isHash(value.session) &&
    isTime(value.occurredAt) &&
    oneOf(AGENTS, value.agent) !== undefined &&
    oneOf(ORIGINS, value.origin) !== undefined &&
    oneOf(KINDS, value.kind) !== undefined
  );
}

/** In the form that `iso` gives, which would take longer than all other checks. */
const isTime = (value: unknown): boolean =>
  typeof value === "string" &&
  /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(value) &&
  !Number.isNaN(Date.parse(value));

function isHash(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

function isId(value: unknown): boolean {
  return typeof value === "string" && value.length > 0 && value.length <= 4096;
}

function oneOf<const Value>(values: readonly Value[], value: unknown): Value | undefined {
  return values.find((known) => known === value);
}

/** Leaves undefined fields out, so that an event in memory equals the one that is read from its file. */
function withoutGaps<Fields extends object>(fields: Fields) {
  const entries = Object.entries(fields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(entries) as {
    [Name in keyof Fields]: Exclude<Fields[Name], undefined>;
  };
}
