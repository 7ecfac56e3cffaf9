import { agentEntry, hasAnyGeminiAccess } from "../../facts/models/gemini-access.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";

/** Whether anything pays for the work of an assistant. */
export function hasAgentEntitlement(snapshot: WorkspaceSnapshot): boolean {
  const { identity, agent, settings } = snapshot;
  if (identity.status !== "signed-in" || identity.entitlements?.status === "suspended") {
    return false;
  }
  const entry = agent === "codex" || agent === "claude" ? agentEntry(settings, agent) : undefined;
  return (entry?.signedIn === true && entry.ready) || hasAnyGeminiAccess(snapshot);
}
