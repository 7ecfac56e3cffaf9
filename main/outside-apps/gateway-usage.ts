import type { GatewayUsage } from "@zundra/gateway/gateway-options";
import { type UsageRecordInput, usageHash } from "../workbench/usage/usage-event.ts";

export interface GatewayUsageOptions {
  record: (use: UsageRecordInput) => Promise<unknown>;
  /** Who pays for requests right now. */
  billing: () => string;
  /** Something was recorded. */
  onRecorded: () => void;
}

/**
 * Counts what outside apps ask of Gemini, request by request. Their own journals, which may be imported, too,
 * count only their turns then; the session is theirs.
 */
export function recordExternalGatewayUsage({ record, billing, onRecorded }: GatewayUsageOptions) {
  return async (agent: "claude" | "codex", event: GatewayUsage): Promise<void> => {
    const occurredAt = new Date().toISOString();
    const { sessionId } = event;
    try {
      await record({
        sourceId: `gateway:${agent}:${event.id}`,
        origin: "workspace",
        agent,
        provider: "google",
        billing: billing(),
        surface: "external-gateway",
        sessionId: sessionId ?? `gateway:${agent}:${occurredAt.slice(0, 10)}`,
        sessionKey: sessionId && usageHash(`native\0${sessionId}`),
        kind: "request",
        occurredAt,
        status: "completed",
        model: event.model,
        transport: "gateway",
        tokens: event.tokens,
        tokenScope: "request",
      });
      onRecorded();
    } catch (error) {
      // The app has its answer all the same.
      console.error("What an outside app used was not recorded:", error);
    }
  };
}
