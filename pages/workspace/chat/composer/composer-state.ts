import { isChatActive } from "@zundra/protocol/chat-list";
import { canonicalAgentId } from "@zundra/protocol/engine-identity";
import { isGeminiModelRef } from "@zundra/protocol/models";
import { chatOrConfig } from "../../facts/open-chat.ts";
import { agentReadiness, isAssistantChat } from "../../facts/models/models.ts";
import { hasAgentEntitlement } from "../../kit/assistants/agent-entitlement.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";

/** What a press of the send button does. */
export type SendAction = "send" | "queue" | "stop" | "schedule";

/** What can be done in the composer, and what it says. */
export interface ComposerState {
  /** The agent works, or waits for an answer. */
  isBusy: boolean;
  action: SendAction;
  isEmpty: boolean;
  /** A model reads when the task is to run. */
  isPreparing: boolean;
  canSend: boolean;
  /** Also Enter does it. The store has a word for what is missing. */
  takesEnter: boolean;
  canAddContext: boolean;
  canSelectModel: boolean;
  /** A waiting message can go into the running turn. */
  canSteer: boolean;
  /** The key of a text. */
  placeholder: string;
  isPlan: boolean;
  /** Nothing pays for the assistant's work. */
  isBlocked: boolean;
}

type Fields = Pick<
  WorkspaceSnapshot,
  | "agent"
  | "attachments"
  | "busy"
  | "draft"
  | "initialized"
  | "keyLoading"
  | "module"
  | "queueState"
  | "workflowMode"
>;

const scheduleCommand = /^\s*\/schedule(?:\s|$)/i;

/** What the draft itself decides. */
function wishOf({ draft, attachments, workflowMode }: Fields, canSchedule: boolean) {
  const hasText = /\S/.test(draft);
  const hasContent = hasText || attachments.length > 0;
  const isSchedule = workflowMode === "schedule" || scheduleCommand.test(draft);
  return {
    isSide: workflowMode === "side" && hasText,
    isSchedule: canSchedule && attachments.length === 0 && isSchedule,
    // Those two don't wait for the turn that runs.
    canQueue: hasContent && workflowMode !== "side" && workflowMode !== "schedule",
    isEmpty: !hasContent && workflowMode !== "review",
  };
}

function placeholderOf({ workflowMode, module }: Fields, hasQueue: boolean): string {
  if (workflowMode) return `workflow.${workflowMode}Placeholder`;
  if (hasQueue) return "queue.compose";
  return module === "code" ? "shell.codePlaceholder" : "shell.workPlaceholder";
}

function canSteer({ chat, agent }: WorkspaceSnapshot): boolean {
  if (chat?.status !== "running") return false;
  const turn = chat.turns.at(-1);
  const answering = canonicalAgentId(turn?.agent ?? chat.agent ?? agent);
  return ["zundra", "codex"].includes(answering) && turn?.transport !== "sdk";
}

export function composerState(snapshot: WorkspaceSnapshot, canSchedule = false): ComposerState {
  const { chat, agent, queueState, initialized, busy, keyLoading } = snapshot;
  const isBusy = chat !== null && isChatActive(chat);
  const { model, executionMode } = chatOrConfig(snapshot);
  const { canConfigure, canSelectModel, required } = agentReadiness(snapshot);
  // Assistants know no modes: whatever is written is for them.
  const isAssistants = isAssistantChat(snapshot);
  const isBlocked = isAssistants && !hasAgentEntitlement(snapshot);
  const wish = isAssistants
    ? wishOf({ ...snapshot, workflowMode: null }, false)
    : wishOf(snapshot, canSchedule && initialized);
  const { isEmpty, isSchedule, isSide } = wish;

  const whileBusy = wish.canQueue ? "queue" : isSide ? "send" : "stop";
  const action = isSchedule ? "schedule" : isBusy ? whileBusy : "send";
  const isStop = action === "stop";
  const hasQueue = isBusy && !!queueState?.items.some(({ status }) => status !== "sending");
  const isFree = isBusy || isSchedule;
  const isNative = (agent === "codex" || agent === "claude") && !isGeminiModelRef(model);

  return {
    isBusy,
    action,
    isEmpty,
    isPreparing: isSchedule && busy,
    canSend:
      initialized &&
      ((canConfigure && !isBlocked) || isFree) &&
      (isEmpty || isSchedule || required.length === 0) &&
      (!busy || isStop) &&
      (!keyLoading || isNative || isFree) &&
      (!isEmpty || isStop),
    isBlocked,
    takesEnter: !isStop && initialized && (!keyLoading || isFree),
    canAddContext: isBusy || canConfigure,
    canSelectModel: isBusy || canSelectModel,
    canSteer: !isAssistants && canSteer(snapshot),
    placeholder: placeholderOf(snapshot, hasQueue),
    isPlan: executionMode === "plan",
  };
}
