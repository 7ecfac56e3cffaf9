import { toolBillingLabels } from "@zundra/protocol/agents";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { UsageRecordInput } from "../usage/usage-event.ts";
import type { ToolEvent } from "./tool-news.ts";

const mediaTools = new Set([
  "generate_image",
  "edit_image",
  "render_chart",
  "render_dashboard",
  "generate_podcast",
]);

/** What an answer has cost, for the ledger; nothing when it was found on this computer or known already. */
export function usageOfResult(event: ToolEvent, agent: string): UsageRecordInput | undefined {
  const { chatId, turnId, requestId, tool, source, error, usage, model } = event;
  if (source === "local" || event.reused === true) return undefined;
  return {
    // The same call told again is the same entry.
    sourceId: ["media", chatId, turnId, requestId].join(":"),
    origin: "workspace",
    agent,
    provider: source === "codex" ? "openai" : source === "gemini" ? "google" : "unknown",
    billing: billingOf(event),
    sessionId: chatId,
    kind: mediaTools.has(tool) ? "media" : "request",
    occurredAt: new Date().toISOString(),
    status: statusOf(error, event.partialFailure),
    ...(isRecord(usage) && { tokens: usage }),
    ...(typeof model === "string" && { model }),
    surface: "workspace-media",
    tokenScope: "request",
  };
}

function billingOf({ source, billing }: ToolEvent): string {
  if (source === "codex") return "codex-account";
  if (source !== "gemini" || billing === toolBillingLabels["google-account"]) return "unknown";
  const sources = ["zundra-credits", "google-subscription"] as const;
  return sources.find((name) => toolBillingLabels[name] === textOf(billing)) ?? "google-api";
}

function statusOf(error: unknown, partialFailure: unknown): string {
  if (isRecord(error) && error.code === "cancelled") return "cancelled";
  return error !== undefined || partialFailure ? "failed" : "completed";
}
