import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { DraftEntry } from "@zundra/protocol/records/drafts";
import { draftKey } from "../drafts/draft-keys.ts";
import { withoutLongContent } from "../canvas/file-items.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

/** What of a snapshot belongs to the composer, and comes back with it. */
const sessionFields = [
  "module",
  "selected",
  "draft",
  "attachments",
  "replyTarget",
  "workflowMode",
  "agent",
  "config",
  "projectId",
  "stagedChatId",
  "canvasOpen",
  "canvasItem",
  "canvasTabs",
  "canvasViewMode",
] as const satisfies readonly (keyof WorkspaceSnapshot)[];

export type ComposerContent = Pick<WorkspaceSnapshot, (typeof sessionFields)[number]>;

/**
 * The composer of one chat, or of a new one, and what was open beside it. It stays the same object while
 * the user is elsewhere, and when a new chat becomes a real one: whoever waited for an answer finds it again.
 */
export interface ComposerSession extends ComposerContent {
  /** The message was sent, but nobody knows whether it arrived. */
  pending?: boolean;
  /** Of that message, and the chat that it went to, as long as the text stays as it was. */
  clientMessageId?: string;
  submissionChatId?: string;
  /** Under which key its draft is saved, where that isn't the one of its chat. */
  storageKey?: string;
  /** Under which key it was read. */
  originalStorageKey?: string;
}

/** The composer as it was at one moment. */
export interface ComposerCapture extends Readonly<ComposerSession> {
  readonly session: ComposerSession;
  /** Which of its texts this was. */
  readonly textRevision: number;
}

export const contentOf = (snapshot: ComposerContent): ComposerContent =>
  Object.fromEntries(sessionFields.map((field) => [field, snapshot[field]])) as ComposerContent;

/** Without what only the session itself knows. */
export const contentIn = (changes: Partial<ComposerSession>): Partial<ComposerContent> =>
  Object.fromEntries(
    sessionFields.filter((field) => field in changes).map((field) => [field, changes[field]]),
  );

export const isSameContent = (one: ComposerContent, other: ComposerContent): boolean =>
  sessionFields.every((field) => one[field] === other[field]);

export const sessionKey = (session: ComposerSession): string =>
  session.storageKey ?? draftKey(session);

/** A composer with nothing in it. */
export const emptyComposer = {
  draft: "",
  attachments: [],
  replyTarget: null,
  workflowMode: null,
  stagedChatId: null,
  canvasOpen: false,
  canvasItem: null,
  canvasTabs: [],
  canvasViewMode: null,
} satisfies Partial<ComposerContent>;

/** Another composer comes. What was read of long files goes, so that no visited chat holds on to it. */
export function leaveFiles(session: ComposerSession): void {
  session.canvasItem &&= withoutLongContent(session.canvasItem);
  session.canvasTabs = session.canvasTabs.map(withoutLongContent);
}

/** What stands for a reference that is still being looked up; it is never saved. */
export const isPlaceholder = ({ id }: ChatAttachment): boolean => id.startsWith("context-pending:");

/** As the draft is saved. */
export function entryOf(session: ComposerSession): DraftEntry {
  const { module, agent, selected, stagedChatId, draft, projectId, config } = session;
  const { pending, clientMessageId, submissionChatId } = session;
  const attachments = session.attachments
    .filter((attachment) => !isPlaceholder(attachment))
    .map(({ unavailable: _unavailable, ...attachment }) => attachment);
  const content = { module, selected, stagedChatId, draft, attachments, projectId, agent, config };
  return {
    key: sessionKey(session),
    ...(pending && { pending }),
    ...(clientMessageId && { clientMessageId }),
    ...(submissionChatId && { submissionChatId }),
    ...content,
  };
}
