import { conversationTitleInput } from "@zundra/protocol/conversation-title";
import type { ChatListRow, ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import { deedKindSchema } from "@zundra/protocol/records/deeds";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import {
  presentSessionSummary,
  type SessionDocument,
  type SessionRequest,
  type SessionSummary,
  type SessionTurn,
} from "@zundra/protocol/session";
import type { BillingSource } from "@zundra/protocol/schemas";
import type { OutboxEntry } from "../cache/outbox-entry.ts";
import type { CachedSummary } from "../cache/cached-summary.ts";

/** What a device that worked on turns of a chat knows of them: by turn id. */
export type LocalTurns = ReadonlyMap<string, Pick<TurnRecord, "items" | "checkpoint"> | null>;

/** What pages see of a chat, beside what the cloud has. */
export interface ChatAdditions {
  /** What was changed and sent here, and hasn't arrived yet. */
  waiting?: readonly OutboxEntry[];
  localTurns?: LocalTurns | undefined;
  additionalDirectories?: string[] | undefined;
}

/** A chat of the cloud as pages know chats. */
export function chatView(document: SessionDocument, additions: ChatAdditions = {}): ChatRecord {
  const { waiting = [], localTurns, additionalDirectories } = additions;
  return {
    ...fieldsOf(document.chat),
    title: titleOf(document, waiting),
    ...(additionalDirectories && { additionalDirectories }),
    turns: [
      ...document.turns.map((turn) => turnView(turn, localTurns?.get(turn.id))),
      ...waitingTurns(document.turns, waiting),
    ],
  };
}

/** The chat without its turns, as events and answers to changes tell it. */
export function summaryView(document: SessionDocument, additions: ChatAdditions = {}): ChatSummary {
  const { turns } = document;
  const { waiting = [], additionalDirectories } = additions;
  const last = turns.at(-1);
  const lastTurnActivityAt = last && activityTime(last);
  return {
    ...fieldsOf(document.chat),
    title: titleOf(document, waiting),
    ...(additionalDirectories && { additionalDirectories }),
    turnCount: turns.length + waitingTurns(turns, waiting).length,
    ...(lastTurnActivityAt && { lastTurnActivityAt }),
  };
}

interface RowAdditions {
  /** The chat, where it is in memory. */
  live?: SessionDocument | undefined;
  /** Its messages that wait to be delivered, with everything else that does. */
  waiting?: readonly OutboxEntry[];
}

/** One row of the list. */
export function rowView(
  summary: CachedSummary,
  { live, waiting = [] }: RowAdditions = {},
): ChatListRow {
  const { title, turnCount } = summary;
  const document = live ?? { turns: [] };
  return {
    ...fieldsOf(summary),
    title: titleOf({ chat: { title }, turns: document.turns }, waiting),
    turnCount: turnCount + waiting.filter(({ kind }) => kind === "send").length,
    scheduledTaskCount: 0,
    hasSavedDraft: false,
  };
}

/** Copies once and leaves nothing out, since thousands of rows are made at once. */
function fieldsOf(summary: SessionSummary): Omit<ChatRecord, "turns"> {
  const fields = presentSessionSummary(summary);
  return { ...fields, threadId: null, cwd: fields.cwd ?? "" };
}

const untitled = "New chat";
/** In characters. */
const longestTitle = 60;

interface Titled {
  chat: Pick<SessionDocument["chat"], "title">;
  turns: SessionDocument["turns"];
}

/** Until the service finds a name for the chat, it is called after its first message. */
export function titleOf({ chat, turns }: Titled, waiting: readonly OutboxEntry[]): string {
  if (chat.title !== untitled) return chat.title;
  const said = turns[0]?.items.find(({ type }) => type === "userMessage");
  const first = waiting.find((change) => change.kind === "send")?.submission;
  const text = said ? (said.displayText ?? said.text) : (first?.displayText ?? first?.text);
  return conversationTitleInput(typeof text === "string" ? text : "", longestTitle) || untitled;
}

const activityTime = ({ status, startedAt, completedAt }: SessionTurn): string =>
  (hasEnded(status) && completedAt) || startedAt;

const hasEnded = (status: SessionTurn["status"]) =>
  status === "completed" || status === "failed" || status === "interrupted";

/** Pages tell Google's payers and those of other makers apart. */
const payers: Partial<Record<BillingSource, "billingSource" | "nativeBilling">> = {
  "google-subscription": "billingSource",
  "google-api": "billingSource",
  "zundra-credits": "billingSource",
  "claude-account": "nativeBilling",
  "anthropic-api": "nativeBilling",
};

export function turnView(
  { billingSource, ...turn }: SessionTurn,
  local?: Pick<TurnRecord, "items" | "checkpoint"> | null,
): TurnRecord {
  const payer = billingSource && payers[billingSource];
  const items = turn.items as TurnItem[];
  return {
    ...turn,
    // That it waits for the user is told by the chat.
    status: turn.status === "waiting" ? "inProgress" : turn.status,
    items: local ? withLocalItems(items, local.items) : items,
    ...(local?.checkpoint && { checkpoint: local.checkpoint }),
    ...(payer && { [payer]: billingSource }),
  };
}

/** What the cloud keeps of a turn that a device works on; the device has all the rest. */
export const keptByCloud: ReadonlySet<string> = new Set([
  "userMessage",
  "peerMessage",
  "approvalReceipt",
  "answeredQuestion",
]);

function withLocalItems(items: TurnItem[], local: readonly TurnItem[]): TurnItem[] {
  // Only files here have changed, and the agent was elsewhere.
  if (local.length === 0) return items;
  return [
    ...items.filter(({ type }) => keptByCloud.has(type)),
    ...local.filter(({ type }) => type !== "userMessage"),
  ];
}

/** Messages that wait to be delivered, or were refused, stand at the end. */
function waitingTurns(
  turns: readonly SessionTurn[],
  waiting: readonly OutboxEntry[],
): TurnRecord[] {
  const arrived = new Set(turns.map(({ clientMessageId }) => clientMessageId));
  const refusedChat = waiting.find(({ kind }) => kind === "create")?.failure;
  return waiting.flatMap((change): TurnRecord[] => {
    if (change.kind !== "send" || arrived.has(change.key)) return [];
    const { key, at, submission, attachments, failure = refusedChat } = change;
    const { text, displayText, replyTo, selection } = submission;
    return [
      {
        ...selection,
        id: key,
        clientMessageId: key,
        status: failure === undefined ? "queued" : "failed",
        startedAt: at,
        ...(replyTo && { replyTo }),
        ...(failure !== undefined && { error: `Workspace delivery failed (HTTP ${failure})` }),
        items: [
          {
            id: `${key}-user`,
            type: "userMessage",
            text: displayText ?? text,
            ...(attachments.length > 0 && { attachments: [...attachments] }),
          },
        ],
      },
    ];
  });
}

export const requestsView = (requests: readonly SessionRequest[]): PendingRequest[] =>
  requests.map((request) => {
    const { params = {} } = request;
    return { ...request, params, deed: deedKindSchema.safeParse(params.deed).data };
  });
