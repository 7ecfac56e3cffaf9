import { isRecord } from "@zundra/protocol/values";
import { reportedTokenCounts } from "../reported-tokens.ts";
import { tokens } from "../usage-counters.ts";
import type { UsageRecordInput } from "../usage-event.ts";
import { iso, safeLabel } from "../usage-labels.ts";
import { type JournalFormat, sessionKeyOf } from "./journal-cursor.ts";

type Line = Record<string, unknown>;

export const claudeJournal: JournalFormat = {
  words: /"type":\s*"(?:user|assistant)"/,
  read(line, cursor, { hash }) {
    const { type, sessionId, isSidechain, parent_tool_use_id: parent } = line;
    const occurredAt = iso(line.timestamp);
    if (!occurredAt || typeof sessionId !== "string") return undefined;
    // What a helper is told is no turn of the user's, but what it asks for has its price.
    const isHelpers = Boolean(isSidechain || parent);
    if (type !== "assistant" && (type !== "user" || isHelpers)) return undefined;
    cursor.recognized = true;
    const sessionKey = (cursor.sessionKey = sessionKeyOf(hash, sessionId));
    const message = isRecord(line.message) ? line.message : {};
    const use = type === "user" ? turnOf(line, message) : requestOf(line, message, isHelpers);
    return (
      use && {
        sessionId: sessionKey,
        sessionKey,
        origin: "native",
        agent: "claude",
        occurredAt,
        surface: "claude-journal",
        ...use,
      }
    );
  },
};

type Use = Pick<UsageRecordInput, "sourceId" | "kind" | "status"> & Partial<UsageRecordInput>;

/** A fork repeats its origin's lines under its own session, with their ids: these alone name a turn. */
function turnOf(line: Line, { content }: Line): Use | undefined {
  const { uuid, isMeta, isCompactSummary, promptSource } = line;
  const isTools = isMeta || isCompactSummary || promptSource === "system";
  if (typeof uuid !== "string" || isTools || !isFromUser(content)) return undefined;
  return {
    sourceId: `claude-turn:${uuid}`,
    kind: "turn",
    status: "unknown",
    accounting: "activity",
  };
}

function isFromUser(content: unknown): boolean {
  if (typeof content === "string") return true;
  if (!Array.isArray(content)) return false;
  const types = new Set<unknown>(content.map((part) => isRecord(part) && part.type));
  return !types.has("tool_result") && ["text", "image", "document"].some((type) => types.has(type));
}

function requestOf(
  { isApiErrorMessage }: Line,
  message: Line,
  isHelpers: boolean,
): Use | undefined {
  const { id, role, model, usage, stop_reason: ending } = message;
  if (isApiErrorMessage || role !== "assistant" || typeof id !== "string") return undefined;
  const name = typeof model === "string" ? model : "";
  // Our own gateway has counted what Gemini models answered.
  if (name === "<synthetic>" || name.startsWith("gemini-")) return undefined;
  const { input, output, cachedInput, cacheCreation, reasoning } = reportedTokenCounts(usage) ?? {};
  // Until a response has ended, its output is a guess.
  const end = ending ? { output, reasoning } : {};
  const counters = tokens({ input, cachedInput, cacheCreation, ...end });
  if (!counters) return undefined;
  return {
    sourceId: `claude-message:${id}`,
    kind: "request",
    status: "completed",
    provider: providerOf(name),
    model: safeLabel(name),
    tokens: counters,
    tokenScope: isHelpers ? "request" : "main-loop",
  };
}

function providerOf(model: string): string {
  if (model.startsWith("claude-")) return "anthropic";
  return /^(?:gpt|o[134])-/.test(model) ? "openai" : "unknown";
}
