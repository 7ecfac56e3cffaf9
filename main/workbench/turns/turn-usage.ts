import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { isNativeClaude, isNativeCodex } from "../contracts/chat-routing.ts";
import { reportedUsage } from "../usage/reported-tokens.ts";
import type { UsageReport } from "../usage/usage-recorder.ts";

/** The agents' own reports, which the ledger reads; a turn keeps a shorter form. */
const reports = new WeakMap<TurnRecord, Record<string, unknown>>();

export function noteUsage(turn: TurnRecord, report: Record<string, unknown>): void {
  reports.set(turn, report);
  // The running total of a whole thread can only be read beside what it was before.
  turn.usage = isRecord(report.total) ? report : reportedUsage(report);
}

/** An ended turn as the ledger takes it. Told again, it counts once. */
export function usageOfTurn(chat: ChatRecord, turn: TurnRecord): UsageReport {
  const { id, agent = "zundra", startedAt, completedAt = startedAt, status, usageSession } = turn;
  const report = reports.get(turn);
  return {
    sourceId: `workspace:${chat.id}:${id}`,
    origin: "workspace",
    agent,
    ...payment(turn),
    sessionId: chat.id,
    kind: "turn",
    occurredAt: completedAt,
    startedAt,
    status,
    model: turn.model,
    transport: turn.transport ?? (agent === "claude" ? "cli" : "app-server"),
    usage: report ?? turn.usage,
    meterId: usageSession && `${agent}:${usageSession}`,
    firstInSession: turn.firstInSession,
    tokenScope: tokenScope(agent, report),
  };
}

function payment(turn: TurnRecord) {
  if (isNativeCodex(turn)) return { provider: "openai", billing: "codex-account" };
  if (isNativeClaude(turn)) {
    return { provider: "anthropic", billing: turn.nativeBilling ?? "claude-account" };
  }
  return { provider: "google", billing: turn.billingSource ?? "google-api" };
}

function tokenScope(agent: string, report: Record<string, unknown> | undefined): string {
  if (agent === "claude") return "main-loop";
  return report?.tokenScope === "whole-tree" ? "whole-tree" : "unknown";
}
