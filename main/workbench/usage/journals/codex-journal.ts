import { legacyZundra } from "@zundra/protocol/engine-identity";
import { isRecord } from "@zundra/protocol/values";
import { reportedTokenCounts } from "../reported-tokens.ts";
import { eachCounter, tokens, type UsageCounters } from "../usage-counters.ts";
import type { UsageRecordInput } from "../usage-event.ts";
import { iso, safeLabel } from "../usage-labels.ts";
import { type JournalCursor, type JournalFormat, sessionKeyOf } from "./journal-cursor.ts";

/** Requests of this provider went through our own gateway, which has counted them. */
const ownProvider = "zundra";
const googleProviders = new Set<unknown>(["gemini", ownProvider, "google", legacyZundra.provider]);

export const codexJournal: JournalFormat = {
  words:
    /"(?:session_meta|turn_context|token_usage_record|token_count|(?:task|turn)_(?:started|completed?|aborted))"/,
  read(line, cursor, { hash }) {
    const occurredAt = iso(line.timestamp);
    const { type, payload } = line;
    if (!occurredAt || !isRecord(payload)) return undefined;
    if (type === "session_meta" && typeof payload.id === "string") {
      beginSession(cursor, payload, sessionKeyOf(hash, payload.id));
      return undefined;
    }
    const { sessionKey } = cursor;
    if (!sessionKey) return undefined;
    if (type === "turn_context") setModel(cursor, payload.model);

    const use = (
      sourceId: string,
      more: Pick<UsageRecordInput, "kind"> & Partial<UsageRecordInput>,
    ): UsageRecordInput => ({
      sourceId,
      sessionId: sessionKey,
      sessionKey,
      origin: "native",
      agent: "codex",
      status: "completed",
      occurredAt,
      provider: cursor.provider === ownProvider ? "google" : cursor.provider,
      surface: "codex-journal",
      model: cursor.model,
      ...more,
    });
    const request = (sourceId: string, used: UsageCounters | undefined) =>
      used && cursor.provider !== ownProvider
        ? use(sourceId, { kind: "request", tokens: used, tokenScope: "request" })
        : undefined;

    if (type === "token_usage_record") {
      cursor.tellsRequests = true;
      const { response_id: id, usage } = payload;
      if (typeof id !== "string") return undefined;
      return request(`codex-response:${hash(id)}`, reportedTokenCounts(usage));
    }
    if (type !== "event_msg") return undefined;
    const turnKey = typeof payload.turn_id === "string" ? hash(payload.turn_id) : cursor.turnKey;
    switch (payload.type) {
      case "task_started":
      case "turn_started":
        if (turnKey) cursor.turnKey = turnKey;
        return undefined;
      case "task_complete":
      case "turn_completed":
      case "task_aborted":
      case "turn_aborted": {
        if (!turnKey || cursor.branch === "helper") return undefined;
        // Forks that tell each request have none of the history of where they come from.
        if (cursor.branch === "fork" && !cursor.tellsRequests) return undefined;
        const status = payload.type.endsWith("aborted") ? "cancelled" : "completed";
        return use(`codex-turn:${sessionKey}:${turnKey}`, {
          kind: "turn",
          status,
          accounting: "activity",
        });
      }
      case "token_count": {
        const total = isRecord(payload.info)
          ? reportedTokenCounts(payload.info.total_token_usage)
          : undefined;
        if (total?.total === undefined) return undefined;
        const used = difference(total, cursor.total);
        // A total that went back is old: the journal told more before.
        if (!used) return undefined;
        cursor.total = total;
        if (cursor.tellsRequests || cursor.branch) return undefined;
        if (!Object.values(used).some((count) => count > 0)) return undefined;
        return request(`codex-request:${sessionKey}:${hash(JSON.stringify(total))}`, tokens(used));
      }
      default:
        return undefined;
    }
  },
};

function beginSession(
  cursor: JournalCursor,
  { forked_from_id: origin, source, model_provider: provider }: Record<string, unknown>,
  sessionKey: string,
): void {
  const isHelper = isRecord(source) && ("subagent" in source || "subagent_source" in source);
  cursor.recognized = true;
  cursor.sessionKey = sessionKey;
  if (isHelper) cursor.branch = "helper";
  else if (origin) cursor.branch = "fork";
  if (provider === ownProvider) cursor.provider = ownProvider;
  else if (googleProviders.has(provider)) cursor.provider = "google";
  else cursor.provider = provider === "openai" ? "openai" : "unknown";
}

function setModel(cursor: JournalCursor, model: unknown): void {
  const label = safeLabel(model);
  if (label) cursor.model = label;
  else delete cursor.model;
}

/** What was added since `before`; nothing when a counter has gone back. */
function difference(
  total: UsageCounters,
  before: UsageCounters | undefined,
): UsageCounters | undefined {
  const share = eachCounter((key) => {
    const count = total[key];
    if (count === undefined || (before && before[key] === undefined)) return undefined;
    return count - (before?.[key] ?? 0);
  });
  return Object.values(share).some((count) => count < 0) ? undefined : share;
}
