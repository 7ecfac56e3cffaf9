import type { TextParameters } from "@zundra/localization/strings";
import { agentNameFor } from "@zundra/protocol/agents";
import { isChatActive } from "@zundra/protocol/chat-list";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { isGeminiModelRef } from "@zundra/protocol/models";
import { longestMessage } from "@zundra/protocol/records/chat-input";
import { chatOrConfig } from "../../facts/open-chat.ts";
import {
  agentEntry,
  agentSignedIn,
  agentTransport,
  hasAnyGeminiAccess,
  isAgentAvailable,
} from "../../facts/models/gemini-access.ts";
import { agentReadiness, isAssistantChat } from "../../facts/models/models.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

/** Why something can't be sent, and where the user can change that. */
export interface Refusal {
  /** The key of a text. */
  text?: string;
  parameters?: TextParameters;
  isError?: boolean;
  /** The agents' accounts in the settings, the ways to pay for Gemini, or what the agent needs here. */
  opens?: "accounts" | "access" | "preparation";
}

/** What becomes of the message in the composer. */
export type SendDecision =
  { do: "nothing" | "stop" | "queue" | "send" } | { do: "refuse"; refusal: Refusal };

interface Facts {
  snapshot: WorkspaceSnapshot;
  isReview: boolean;
  hasQueue: boolean;
}

const refuse = (refusal: Refusal): SendDecision => ({ do: "refuse", refusal });
const refuseWith = (text: string): SendDecision => refuse({ text, isError: true });

const hasText = ({ snapshot }: Facts) => snapshot.draft.trim() !== "";
const isEmpty = (facts: Facts) => !hasText(facts) && facts.snapshot.attachments.length === 0;

/** While the chat works. The first row that fits decides. */
const whileActive: readonly [fits: (facts: Facts) => boolean, decision: SendDecision][] = [
  [(facts) => facts.isReview && !hasText(facts), refuseWith("local.send.reviewBusy")],
  [isEmpty, { do: "stop" }],
  [({ snapshot }) => snapshot.draft.length > longestMessage, refuseWith("error.messageTooLong")],
  [
    ({ snapshot }) => agentReadiness(snapshot).required.length > 0,
    refuse({ text: "runtime.prepare" }),
  ],
  [({ hasQueue }) => !hasQueue, refuseWith("queue.unavailable")],
];

export function decideSend(facts: Facts): SendDecision {
  const { snapshot, isReview } = facts;
  const { chat } = snapshot;
  if (chat && isChatActive(chat)) {
    return whileActive.find(([fits]) => fits(facts))?.[1] ?? { do: "queue" };
  }
  const { identity, agent, settings } = snapshot;
  if (identity.status !== "signed-in" && identity.status !== "preview") {
    return refuseWith("error.enterKey");
  }
  if (!isAssistantChat(snapshot) && !isAgentAvailable(agent, settings)) {
    return refuse({ text: "agent.unavailable", parameters: { agent: agentNameFor(agent) } });
  }
  if (isEmpty(facts) && !isReview) return { do: "nothing" };
  const refusal = turnRefusal(snapshot) ?? readinessRefusal(snapshot);
  return refusal ? refuse(refusal) : { do: "send" };
}

/** Why the chat's agent can't begin a turn with the model that is chosen. */
export function turnRefusal(snapshot: WorkspaceSnapshot): Refusal | undefined {
  const { agent, chat, settings, keyLoading } = snapshot;
  if (chat && !isAssistantChat(snapshot) && (chat.agent ?? "zundra") !== agent) {
    return { text: "error.chooseModel", isError: true };
  }
  const isOwnModel = !isGeminiModelRef(chatOrConfig(snapshot).model);
  if (isOwnModel && (agent === "codex" || agent === "claude")) {
    const isSignedOut = agentEntry(settings, agent)?.signedIn === false;
    return isSignedOut ? { text: `agent.${agent}SignIn`, opens: "accounts" } : undefined;
  }
  if (isZundraAgent(agent) && agentSignedIn(snapshot, agent)) return undefined;
  if (keyLoading) return { text: "general.keyLoading" };
  return hasAnyGeminiAccess(snapshot) ? undefined : { opens: "access" };
}

function readinessRefusal(snapshot: WorkspaceSnapshot): Refusal | undefined {
  const { agent, initialized } = snapshot;
  const { canConfigure, status } = agentReadiness(snapshot);
  if (initialized && !canConfigure) {
    return status === "prepare" || status === "preparing"
      ? {
          text: "local.send.prepare",
          parameters: { agent: agentNameFor(agent) },
          opens: "preparation",
        }
      : { text: "local.send.connect" };
  }
  if (isAssistantChat(snapshot)) return undefined;
  const { permission } = chatOrConfig(snapshot);
  const cantAsk = isZundraAgent(agent) && agentTransport(snapshot) === "cli";
  return cantAsk && permission === "ask"
    ? { text: "agent.zundraApproval", isError: true }
    : undefined;
}
