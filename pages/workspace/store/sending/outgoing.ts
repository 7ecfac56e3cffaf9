import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { DraftEntry } from "@zundra/protocol/records/drafts";
import type { ReplyTarget, TurnRecord } from "@zundra/protocol/records/turn";
import { newChatTitle } from "../chat-list/chat-list.ts";
import { type ComposerSession, entryOf } from "../composer/composer-session.ts";
import { pendingDraftKey } from "../drafts/draft-keys.ts";
import { titleSnippet } from "./title-snippet.ts";

/** In characters. */
const longestTitle = 60;

/** Of the chat that the page shows while a message has none yet. */
export const comingChatId = "optimistic-chat";

/** What the user sends. */
export interface Message {
  text: string;
  attachments: readonly ChatAttachment[];
  /** What the transcript shows in place of the text. */
  displayText?: string;
  replyTo?: ReplyTarget;
  isReview?: boolean;
  /** For this turn alone. */
  model?: string;
}

/** A message that the page shows as a turn before anybody has told of one. */
export interface Outgoing {
  /** Under which it arrives once, however often it is sent. */
  readonly id: string;
  /** The composer that it was written in, or beside. */
  readonly session: ComposerSession;
  /** Absent as long as its chat is being made. */
  chatId?: string;
  turn: TurnRecord;
  /** How it is kept until it has arrived. */
  draft: DraftEntry;
  /** The turn that it takes the place of: it is shown once that one has gone, with all that came after. */
  readonly replaces?: string;
  /** It goes into the queue, since its chat works. */
  readonly waits?: boolean;
  /** From now on it may arrive, whatever the page hears. */
  isSubmitted?: boolean;
}

type Choice = Pick<TurnRecord, "agent" | "model" | "effort" | "executionMode">;

interface OutgoingOptions {
  session: ComposerSession;
  message: Message;
  /** Who is to answer. */
  choice: Choice;
  /** The message was sent before under this id. */
  id?: string | undefined;
  replaces?: string;
  waits?: boolean;
}

export function outgoingMessage(options: OutgoingOptions): Outgoing {
  const { session, message, choice, id = crypto.randomUUID(), replaces, waits } = options;
  const { selected } = session;
  return {
    id,
    session,
    ...(selected !== null && { chatId: selected }),
    turn: turnOf(message, choice, id),
    draft: pendingDraft(session, message, id),
    ...(replaces && { replaces }),
    ...(waits && { waits }),
  };
}

/** How a message is kept of which it will be known by its id whether its chat has it. */
export function pendingDraft(
  session: ComposerSession,
  { text, attachments }: Pick<Message, "text" | "attachments">,
  id: string,
): DraftEntry {
  return {
    ...entryOf({ ...session, draft: text, attachments }),
    key: pendingDraftKey(session),
    pending: true,
    clientMessageId: id,
    ...(session.selected !== null && { submissionChatId: session.selected }),
  };
}

/** The same message, once all of its files are there. */
export function withFiles(
  { turn, draft }: Outgoing,
  attachments: readonly ChatAttachment[],
): Pick<Outgoing, "turn" | "draft"> {
  const items = turn.items.map((item) => ({ ...item, attachments: [...attachments] }));
  const saved = attachments.map(({ unavailable: _unavailable, ...attachment }) => attachment);
  return { turn: { ...turn, items }, draft: { ...draft, attachments: saved } };
}

function turnOf(message: Message, choice: Choice, id: string): TurnRecord {
  const { text, attachments, displayText = text, replyTo, isReview, model } = message;
  const { executionMode = "default" } = choice;
  const workflowKind = isReview ? "review" : executionMode === "plan" ? "plan" : undefined;
  return {
    id: `optimistic-${id}`,
    clientMessageId: id,
    startedAt: new Date().toISOString(),
    status: "starting",
    ...choice,
    ...(model && { model }),
    executionMode,
    ...(replyTo && { replyTo }),
    ...(workflowKind && { workflowKind }),
    items: [
      {
        id: `user-${id}`,
        type: "userMessage",
        content: [{ type: "text", text: text || displayText }],
        displayText,
        attachments: [...attachments],
      },
    ],
  };
}

/** How a chat is called after its first message, until somebody finds a better name. */
export function titleAfter({ items }: Pick<TurnRecord, "items">): string {
  const [message] = items;
  const text = (message?.displayText ?? "").replace(/\s+/g, " ");
  return titleSnippet(text, longestTitle) || (message?.attachments?.[0]?.name ?? newChatTitle);
}

/** What the page shows while the chat of a new message is being made. */
export function comingChat({ session, turn }: Outgoing): ChatRecord {
  const { agent, module, projectId, config } = session;
  const { model, effort, scope, permission, cwd, executionMode } = config;
  const now = turn.startedAt;
  return {
    id: comingChatId,
    threadId: null,
    title: titleAfter(turn),
    createdAt: now,
    updatedAt: now,
    archived: false,
    status: "running",
    agent,
    module,
    model,
    effort,
    scope,
    permission,
    cwd: cwd ?? "",
    ...(executionMode && { executionMode }),
    ...(projectId !== null && { projectId }),
    turns: [turn],
  };
}
