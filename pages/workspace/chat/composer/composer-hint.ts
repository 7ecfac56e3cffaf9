import { agentNameFor } from "@zundra/protocol/agents";
import { isChatActive } from "@zundra/protocol/chat-list";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { isGeminiModelRef } from "@zundra/protocol/models";
import { agentReadiness, isAssistantChat } from "../../facts/models/models.ts";
import { hasAgentEntitlement } from "../../kit/assistants/agent-entitlement.ts";
import {
  agentTransport,
  chooseGeminiAccess,
  chooseNativeAgentAccess,
  isSubscriptionAway,
} from "../../facts/models/gemini-access.ts";
import { chatOrConfig } from "../../facts/open-chat.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";

/** What keeps the next message from going, or is good to know of it. */
export type ComposerHint =
  | { kind: "prepare"; agents: readonly string[] }
  /** Nothing pays for Gemini. */
  | { kind: "no-source"; isOutOfCredits: boolean }
  /** Google's plan would, but the device that holds it is away. */
  | { kind: "plan-away" }
  /** Google's plan pays for another agent only. */
  | { kind: "other-plan"; agent: string; plan: string | undefined }
  | { kind: "unavailable" | "unconnected"; agent: string }
  /** Something else pays in place of Google's plan. */
  | { kind: "backup"; agent: string; source: "google-api" | "zundra-credits" }
  /** The agent can't ask before it acts. */
  | { kind: "cannot-ask" };

/** A notice of its own says so, since a message couldn't be sent. */
const isToldOfPlan = ({ offlineRelay, selected, stagedChatId }: WorkspaceSnapshot) =>
  offlineRelay?.code === "subscription_device_offline" &&
  offlineRelay.chatId === (selected ?? stagedChatId);

function missing(snapshot: WorkspaceSnapshot): ComposerHint | undefined {
  const { agent, identity, settings } = snapshot;
  const { status, required } = agentReadiness(snapshot);
  const name = agentNameFor(agent);
  if (status === "preparing" || status === "prepare") {
    return { kind: "prepare", agents: required.length > 0 ? required : [agent] };
  }
  if (status !== "connect") return { kind: "unavailable", agent: name };
  if (isZundraAgent(agent)) {
    if (isSubscriptionAway(snapshot)) {
      return isToldOfPlan(snapshot) ? undefined : { kind: "plan-away" };
    }
    const balance = identity.status === "signed-in" && identity.entitlements?.credits?.balance;
    return { kind: "no-source", isOutOfCredits: typeof balance === "number" && balance <= 0 };
  }
  const isOnPlan = chooseGeminiAccess(snapshot) === "google-subscription";
  const { tier } = settings.googleSubscription ?? {};
  return isOnPlan
    ? { kind: "other-plan", agent: name, plan: tier }
    : { kind: "unconnected", agent: name };
}

/** What the user may not expect, though everything works. */
function surprise(snapshot: WorkspaceSnapshot): ComposerHint | undefined {
  const { agent } = snapshot;
  const { model, permission } = chatOrConfig(snapshot);
  if (isZundraAgent(agent)) {
    const cannotAsk = permission === "ask" && agentTransport(snapshot) === "cli";
    return cannotAsk ? { kind: "cannot-ask" } : undefined;
  }
  const source = chooseNativeAgentAccess(snapshot);
  const isOnPlan = chooseGeminiAccess(snapshot) === "google-subscription";
  if (!isOnPlan || !isGeminiModelRef(model) || !source || source === "google-subscription") {
    return undefined;
  }
  return { kind: "backup", agent: agentNameFor(agent), source };
}

export function composerHint(snapshot: WorkspaceSnapshot): ComposerHint | undefined {
  if (!snapshot.initialized) return undefined;
  const { status, required, preparing } = agentReadiness(snapshot);
  const isBusy = snapshot.chat !== null && isChatActive(snapshot.chat);
  // A banner of its own says what is missing there.
  if (isAssistantChat(snapshot) && !hasAgentEntitlement(snapshot)) return undefined;
  const isReady = status === "ready" || status === "select-model";
  if (isBusy && required.length === 0 && !preparing) return undefined;
  if (!isReady) return missing(snapshot);
  return isAssistantChat(snapshot) ? undefined : surprise(snapshot);
}
