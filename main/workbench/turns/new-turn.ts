import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { t } from "@zundra/localization/strings";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { isNativeAgent } from "../contracts/chat-routing.ts";
import { buildReviewPrompt, wrapPlanUserPrompt } from "../contracts/workflow-prompts.ts";
import { fingerprintOf, type TurnMessage } from "./message.ts";
import { resolveZundraPrompt } from "./slash-prompts.ts";

/** What kind of turn a message asks for. */
export interface TurnKind {
  workflowKind?: TurnRecord["workflowKind"];
  isPlan: boolean;
  /** Nothing may be changed, and nobody is asked to allow it. */
  readOnly: boolean;
  hasWorkspaceContext: boolean;
}

export function kindOf(chat: ChatRecord, message: TurnMessage): TurnKind {
  const isReview = message.workflowKind === "review";
  const isPlan = !isReview && (chat.executionMode === "plan" || message.workflowKind === "plan");
  const workflowKind = message.workflowKind ?? (isPlan ? "plan" : undefined);
  return {
    ...(workflowKind && { workflowKind }),
    isPlan,
    readOnly: Boolean(message.readOnly) || isReview || isPlan,
    hasWorkspaceContext: hasWorkspaceContext(chat, message),
  };
}

function hasWorkspaceContext(chat: ChatRecord, { attachments = [] }: TurnMessage): boolean {
  if (chat.scope === "folder" || chat.scope === "computer") return true;
  if (chat.additionalDirectories?.length || attachments.length > 0) return true;
  try {
    return readdirSync(chat.cwd ?? "").some((name) => !name.startsWith("."));
  } catch {
    return false;
  }
}

/** What the user sees of the message, and what the agent reads: first what other chats wrote, if there is any. */
export function wordsOf(
  chat: ChatRecord,
  message: TurnMessage,
  kind: TurnKind,
  { mail = "", hasCommands }: { mail?: string; hasCommands?: boolean | undefined } = {},
) {
  const { text, displayText } = message;
  const { agent = "zundra" } = chat;
  const withMail = (words: string) => (mail ? `${mail}\n\n${words}` : words);
  if (kind.workflowKind === "review") {
    const shown = displayText ?? (text.trim() || t("composer.modeReviewLabel"));
    return { shown, prompt: buildReviewPrompt(withMail(text)) };
  }
  const resolved = isZundraAgent(agent) ? resolveZundraPrompt(text, hasCommands) : undefined;
  const shown = displayText ?? resolved?.displayText ?? text;
  const prompt = withMail(resolved?.wirePrompt ?? text);
  const { isPlan, hasWorkspaceContext } = kind;
  return {
    shown,
    prompt: isPlan ? wrapPlanUserPrompt(prompt, agent, { hasWorkspaceContext }) : prompt,
  };
}

/** The record of a turn that begins with a message. */
export function newTurn(
  chat: ChatRecord,
  message: TurnMessage,
  kind: TurnKind,
  words: { shown: string; prompt: string },
  billing: GoogleBilling,
): TurnRecord {
  const { clientMessageId, queueId, schedule, replyTo, attachments = [] } = message;
  const turn = emptyTurn(chat, billing);
  const { model = chat.model } = message;
  Object.assign(turn, {
    ...(model && { model }),
    ...(clientMessageId && {
      clientMessageId,
      submissionFingerprint: fingerprintOf(message),
    }),
    ...(queueId && { queueId }),
    ...(schedule && { scheduleTaskId: schedule.taskId, scheduleRunId: schedule.runId }),
    ...(kind.workflowKind && { workflowKind: kind.workflowKind }),
    ...(replyTo && { replyTo }),
    ...(message.readOnly && { readOnly: true }),
    executionMode: kind.isPlan ? "plan" : "default",
  });
  turn.items.push({
    id: `user-${randomUUID()}`,
    type: "userMessage",
    text: words.prompt,
    displayText: words.shown,
    attachments: structuredClone([...attachments]),
  });
  return turn;
}

/** A turn that begins without a message: the agent works on the chat itself. */
export function emptyTurn(chat: ChatRecord, billing: GoogleBilling): TurnRecord {
  const { agent = "zundra", model, effort } = chat;
  return {
    id: randomUUID(),
    status: "inProgress",
    startedAt: new Date().toISOString(),
    usageOwner: chat.id,
    agent,
    ...(model && { model }),
    ...(effort && { effort }),
    executionMode: "default",
    ...(!isNativeAgent(chat) && { billingSource: billing }),
    items: [],
  };
}
