import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import {
  sessionConfig,
  sessionDocument,
  type SessionConfig,
  type SessionDocument,
  type SessionPatch,
  type SessionSummary,
  turnSubmission,
  type TurnSubmission,
} from "@zundra/protocol/session";
import { untitled } from "../cache/merge-index.ts";
import type { NewOutboxEntry, OutboxEntry, WaitingMessage } from "../cache/outbox-entry.ts";
import { refusedMessages, type WorkspaceCache } from "../cache/workspace-cache.ts";
import { applyPatch } from "./apply-patch.ts";
import { WorkspaceHttpError } from "./http-errors.ts";
import type { ServiceRequests } from "./service-requests.ts";
import type { SessionChanges } from "./session-changes.ts";
import { hasMessage, readAcknowledgement, sessionPath } from "./acknowledgement.ts";
import type { SessionDocuments } from "./session-documents.ts";

interface Parts {
  cache: Promise<WorkspaceCache>;
  requests: ServiceRequests;
  changes: SessionChanges;
  documents: SessionDocuments;
  watch: (chatId: string) => Promise<void>;
  prewarm: (chatId: string) => void;
  /** Brings files that were attached offline to the service, before their message. */
  uploadStaged: (chatId: string, submission: TurnSubmission) => Promise<void>;
  /** Sends what waits. */
  flush: () => void;
  /** Does something in one of the account's windows at a time. */
  withdrawAlone: (work: () => Promise<void>) => Promise<void>;
}

export interface WithdrawnMessage {
  text: string;
  attachments: readonly ChatAttachment[];
}

type WithoutTime<Entry> = Entry extends unknown ? Omit<Entry, "at"> : never;

/** Changes chats: at once, or as soon as the service can be reached. */
export class Outbox {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  get flush(): () => void {
    return this.#parts.flush;
  }

  /** `deferred` keeps the chat on this computer until its first message. */
  async create(config: SessionConfig, deferred = false): Promise<SessionDocument> {
    const { requests, changes, documents, prewarm, watch } = this.#parts;
    const document = newDocument(config);
    const { chat } = document;
    if (requests.isOnline && !deferred) {
      const created = await this.#put(chat, chat.id);
      changes.emit({ type: "index" });
      prewarm(chat.id);
      return created;
    }
    await this.#enqueue({ kind: "create", chatId: chat.id, key: chat.id, session: chat }, document);
    documents.keep(document);
    await watch(chat.id);
    changes.emit({ type: "index" });
    return document;
  }

  /** Makes sure that the service knows a chat that was deferred. */
  async ensureCreated(chatId: string): Promise<void> {
    const waiting = await this.#waitingChat(chatId);
    if (!waiting || !this.#parts.requests.isOnline) return;
    await this.#put(waiting.session, waiting.key, waiting.order);
    this.flush();
  }

  /** `attachments` are what `withdraw` gives back. */
  async send(
    chatId: string,
    given: TurnSubmission,
    attachments: readonly ChatAttachment[] = [],
  ): Promise<void> {
    const { requests, changes, documents } = this.#parts;
    const submission = turnSubmission.parse(given);
    const isBehindOthers = (await this.pending(chatId)).some(
      ({ kind, failure }) => kind === "send" && !failure,
    );
    if (requests.isOnline && !isBehindOthers) {
      try {
        await this.#sendNow(chatId, submission);
        return;
      } catch (error) {
        // Whether it arrived or not: with the same key it can be sent again.
        if (requests.signal.aborted || isAnswer(error)) throw error;
      }
    }
    const document = await documents.get(chatId);
    const key = submission.clientMessageId;
    await this.#enqueue({ kind: "send", chatId, key, submission, attachments });
    changes.emit({ type: "document", document });
    this.flush();
  }

  async patchOfflineAware(chatId: string, patch: SessionPatch): Promise<SessionDocument> {
    const { requests, changes, documents } = this.#parts;
    const waiting = await this.pending(chatId);
    const isNew = waiting.some(({ kind }) => kind === "create");
    // An older change that arrived later would undo this one.
    const isBehindOthers = isNew || waiting.some(({ kind }) => kind === "patch");
    if (requests.isOnline && !isBehindOthers) return this.change(chatId, "", "PATCH", patch);
    const now = new Date().toISOString();
    const document = applyPatch(await documents.get(chatId), patch, now);
    await this.#enqueue({ kind: "patch", chatId, key: crypto.randomUUID(), patch }, document);
    changes.emit({ type: "document", document: documents.keep(document) });
    changes.emit({ type: "index" });
    // A chat that was deferred stays here.
    if (!isNew) this.flush();
    return document;
  }

  /** Asks `/v1/sessions/<id><suffix>` for a change whose answer is the chat. Never waits. */
  async change(
    chatId: string,
    suffix: string,
    method: string,
    body?: unknown,
  ): Promise<SessionDocument> {
    const answer = await this.#parts.requests.request(sessionPath(chatId) + suffix, method, body);
    return this.#parts.documents.accept(readAcknowledgement(answer, chatId));
  }

  /** The service hears of a new chat with its first message, and can't be asked about it before. */
  async isOnlyHere(chatId: string): Promise<boolean> {
    return (await this.#waitingChat(chatId)) !== undefined;
  }

  async pending(chatId?: string): Promise<OutboxEntry[]> {
    return (await this.#parts.cache).pending(chatId);
  }

  /** A message that has become a turn is known by the turn's own id, too. */
  async submissionStatus(
    chatId: string,
    messageId: string,
  ): Promise<"queued" | "accepted" | "absent"> {
    const waiting = await this.pending(chatId);
    if (waiting.some(({ kind, key }) => kind === "send" && key === messageId)) {
      return "queued";
    }
    const document = await this.#parts.documents.refreshDocument(chatId);
    const isTurn = document.turns.some(({ id }) => id === messageId);
    return isTurn || hasMessage(document, messageId) ? "accepted" : "absent";
  }

  /** The messages that will not go out. They stay, also over a restart, until they are withdrawn. */
  async refused(): Promise<WaitingMessage[]> {
    return refusedMessages(await this.pending());
  }

  /** Takes a refused message out, once `keep` has put it elsewhere. Only one of several windows gets it. */
  async withdraw(
    chatId: string,
    clientMessageId: string,
    keep: (message: WithdrawnMessage) => unknown = () => undefined,
  ): Promise<WithdrawnMessage | undefined> {
    let message: WaitingMessage | undefined;
    await this.#parts.withdrawAlone(async () => {
      const waiting = refusedMessages(await this.pending(chatId));
      const refused = waiting.find(({ key }) => key === clientMessageId);
      if (refused) await keep(asWritten(refused));
      message = await (await this.#parts.cache).withdraw(chatId, clientMessageId);
    });
    if (!message) return undefined;
    const document = await this.#parts.documents.held(chatId);
    if (document) this.#parts.changes.emit({ type: "document", document });
    // What stood behind it may go on now.
    this.flush();
    return asWritten(message);
  }

  async #sendNow(chatId: string, submission: TurnSubmission): Promise<void> {
    const { requests, documents, watch, uploadStaged } = this.#parts;
    const waiting = await this.#waitingChat(chatId);
    if (!waiting) await uploadStaged(chatId, submission);
    // What was changed in the chat since it was made counts from its first message on.
    const session = waiting && ((await documents.held(chatId))?.chat ?? waiting.session);
    const body = session
      ? { ...submission, createSession: sessionConfig.parse(session) }
      : submission;
    const path = `${sessionPath(chatId)}/turns`;
    const answer = await requests.request(path, "POST", body, submission.clientMessageId);
    const document = readAcknowledgement(answer, chatId, submission.clientMessageId);
    await documents.accept(document, waiting?.order);
    await watch(chatId);
    if (waiting) this.flush();
  }

  async #put(session: SessionSummary, key: string, order?: number): Promise<SessionDocument> {
    const { requests, documents, watch } = this.#parts;
    const answer = await requests.request(sessionPath(session.id), "PUT", session, key);
    const document = await documents.accept(readAcknowledgement(answer, session.id), order);
    await watch(session.id);
    return document;
  }

  async #waitingChat(chatId: string) {
    return (await this.pending(chatId)).find((entry) => entry.kind === "create");
  }

  async #enqueue(entry: WithoutTime<NewOutboxEntry>, document?: SessionDocument): Promise<void> {
    const at = new Date().toISOString();
    await (await this.#parts.cache).enqueue({ ...entry, at }, document);
  }
}

const asWritten = ({ submission, attachments }: WaitingMessage): WithdrawnMessage => ({
  text: submission.displayText ?? submission.text,
  attachments,
});

/**
 * The service has decided, so that trying again would change nothing. Where another device has written at
 * the same moment, the message only waits for its turn.
 */
const isAnswer = (error: unknown) =>
  error instanceof WorkspaceHttpError &&
  error.status < 500 &&
  error.status !== 408 &&
  error.code !== "session_busy";

function newDocument(config: SessionConfig): SessionDocument {
  const now = new Date().toISOString();
  const chat = {
    ...sessionConfig.parse(config),
    id: crypto.randomUUID(),
    title: untitled,
    status: "idle",
    turnCount: 0,
    archived: false,
    pinned: false,
    unread: false,
    createdAt: now,
    updatedAt: now,
  };
  return sessionDocument.parse({ seq: 0, chat, turns: [], requests: [] });
}
