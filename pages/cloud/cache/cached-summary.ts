import type { SessionSummary } from "@zundra/protocol/session";

export interface CachedSummary extends SessionSummary {
  lastTurnActivityAt?: string;
}
