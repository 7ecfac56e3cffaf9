import { legacyZundra } from "@zundra/protocol/engine-identity";
import { reportedTokenCounts } from "../reported-tokens.ts";
import { isCount } from "../usage-counters.ts";
import type { UsageRecordInput } from "../usage-event.ts";
import { iso, safeLabel } from "../usage-labels.ts";
import { type JournalFormat, sessionKeyOf } from "./journal-cursor.ts";

const statuses = new Map<unknown, string>([
  ["ERROR", "failed"],
  ["INVALID", "failed"],
  ["CANCELED", "cancelled"],
  ["INTERRUPTED", "cancelled"],
]);

/** Each line is one step of the agent. */
export const antigravityJournal: JournalFormat = {
  words: /"step_index"/,
  read(line, cursor, { hash, defaultSession }) {
    const { step_index: step, type, source, conversation_id: conversation } = line;
    const occurredAt = iso(line.created_at) ?? iso(line.timestamp);
    if (!occurredAt || !isCount(step) || typeof type !== "string") return undefined;
    const session =
      typeof conversation === "string" && conversation ? conversation : defaultSession;
    cursor.recognized = true;
    const sessionKey = (cursor.sessionKey ??= sessionKeyOf(hash, legacyZundra.agent, session));
    // Its finished line comes later.
    if (line.status === "RUNNING") return undefined;

    const use = (name: "turn" | "step"): Omit<UsageRecordInput, "kind"> => ({
      sourceId: `${legacyZundra.agent}-${name}:${sessionKey}:${step}`,
      sessionId: sessionKey,
      sessionKey,
      origin: "native",
      agent: legacyZundra.agent,
      status: statuses.get(line.status) ?? "completed",
      occurredAt,
      provider: "google",
      surface: `${legacyZundra.agent}-journal`,
    });
    if (type === "USER_INPUT" && source === "USER_EXPLICIT") {
      return { ...use("turn"), kind: "turn", accounting: "activity" };
    }
    if (type === "PLANNER_RESPONSE" && source === "MODEL") {
      return {
        ...use("step"),
        kind: "request",
        model: safeLabel(line.model) ?? safeLabel(line.model_name),
        tokens: reportedTokenCounts(line),
        tokenScope: "request",
      };
    }
    return undefined;
  },
};
