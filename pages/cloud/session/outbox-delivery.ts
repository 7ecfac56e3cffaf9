import { isChatActive } from "@zundra/protocol/chat-list";
import type { TurnSubmission } from "@zundra/protocol/session";
import type { OutboxEntry, WaitingMessage } from "../cache/outbox-entry.ts";
import type { WorkspaceCache } from "../cache/workspace-cache.ts";
import { hasMessage, readAcknowledgement, sessionPath } from "./acknowledgement.ts";
import { WorkspaceHttpError } from "./http-errors.ts";
import type { ServiceRequests } from "./service-requests.ts";
import type { SessionChanges, WorkspaceSessionChange } from "./session-changes.ts";
import type { SessionDocuments } from "./session-documents.ts";

const retryPause = 5000;

interface Parts {
  cache: Promise<WorkspaceCache>;
  requests: ServiceRequests;
  changes: SessionChanges;
  documents: SessionDocuments;
  watch: (chatId: string) => Promise<void>;
  /** The stream tells everything that happens in this chat, now. */
  isFollowed: (chatId: string) => boolean;
  prewarm: (chatId: string) => void;
  uploadStaged: (chatId: string, submission: TurnSubmission) => Promise<void>;
  /** Does something in one of the account's windows at a time. */
  inOneWindow: (work: () => Promise<void>) => Promise<void>;
}

/** How far a chat's changes came: as far as they can for now, or they are to be tried again. */
type Outcome = "done" | "again";

/** Brings what waits to the service: chats side by side, the changes of each one in their order. */
export class OutboxDelivery {
  readonly #parts: Parts;
  /** Chats with a message that goes out when their turn has ended. */
  readonly #awaited = new Set<string>();
  #isRunning = false;
  #isAskedAgain = false;
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: Parts) {
    this.#parts = parts;
    parts.requests.signal.addEventListener("abort", () => clearTimeout(this.#retry));
    parts.changes.onChange((change) => {
      if (this.#awaited.size > 0 && this.#mayHaveEnded(change)) this.flush();
    });
  }

  readonly flush = (): void => {
    this.#isAskedAgain = true;
    if (!this.#isRunning) void this.#run();
  };

  get #canSend(): boolean {
    const { signal, isOnline } = this.#parts.requests;
    return !signal.aborted && isOnline;
  }

  /** The list changes too when a turn ends, also of chats that nobody follows any more. */
  #mayHaveEnded(change: WorkspaceSessionChange): boolean {
    if (change.type !== "document") return change.type === "index";
    const { chat } = change.document;
    return this.#awaited.has(chat.id) && !isChatActive(chat);
  }

  async #run(): Promise<void> {
    this.#isRunning = true;
    while (this.#isAskedAgain && this.#canSend) {
      this.#isAskedAgain = false;
      this.#awaited.clear();
      try {
        await this.#parts.inOneWindow(() => this.#deliverWaiting());
      } catch (error) {
        this.#report(error);
      }
    }
    this.#isRunning = false;
  }

  async #deliverWaiting(): Promise<void> {
    const waiting = await (await this.#parts.cache).pending();
    const chats = new Set(waiting.map(({ chatId }) => chatId));
    const outcomes = await Promise.all([...chats].map((chatId) => this.#deliverAll(chatId)));
    if (outcomes.includes("again")) this.#tryLater();
    else this.#parts.changes.recover("outbox");
  }

  async #deliverAll(chatId: string): Promise<Outcome> {
    const cache = await this.#parts.cache;
    for (;;) {
      // Read anew each time: another window may have delivered it, or the user taken it back.
      const [entry] = await cache.pending(chatId);
      if (!entry || entry.failure || !this.#canSend) return "done";
      if (this.#mustWait(entry)) {
        this.#awaited.add(chatId);
        return "done";
      }
      try {
        await this.#deliver(entry);
      } catch (error) {
        const outcome = await this.#settle(entry, error);
        if (outcome) return outcome;
      }
    }
  }

  /** A message that has arrived is answered at once, even while its own turn runs. */
  #mustWait({ kind, chatId, key }: OutboxEntry): boolean {
    const { documents, isFollowed } = this.#parts;
    const live = documents.live(chatId);
    if (kind !== "send" || !live || !isFollowed(chatId)) return false;
    return isChatActive(live.chat) && !hasMessage(live, key);
  }

  async #deliver(entry: OutboxEntry): Promise<void> {
    const { requests, documents, watch, prewarm, uploadStaged } = this.#parts;
    const { chatId, key, order } = entry;
    const path = sessionPath(chatId);
    const isMessage = entry.kind === "send";
    if (isMessage) await uploadStaged(chatId, entry.submission);
    const answer = await (isMessage
      ? requests.request(`${path}/turns`, "POST", entry.submission, key)
      : entry.kind === "create"
        ? requests.request(path, "PUT", entry.session, key)
        : requests.request(path, "PATCH", entry.patch, key));
    const document = readAcknowledgement(answer, chatId, isMessage ? key : undefined);
    await documents.accept(document, order);
    await watch(chatId);
    const { scope, module } = document.chat;
    if (entry.kind === "create" && (scope === "folder" || module === "code")) prewarm(chatId);
  }

  /** What becomes of a change that didn't get through; nothing when the next one may follow. */
  async #settle(entry: OutboxEntry, error: unknown): Promise<Outcome | undefined> {
    const { requests, documents, changes } = this.#parts;
    const { chatId } = entry;
    if (requests.signal.aborted) return "done";
    if (!(error instanceof WorkspaceHttpError)) return this.#report(error);
    if (error.code === "session_busy") return this.#awaitEnd(entry);
    if (entry.kind === "send" && isDeviceAway(error)) return this.#leaveForDevice(entry);
    if (!isRefusal(error)) return this.#report(error);
    const cache = await this.#parts.cache;
    if (entry.kind === "patch") {
      // Nobody's words are lost with it, and what stands behind it must go on.
      await cache.drop(entry);
      await documents.inspect(chatId).catch(() => {});
      return undefined;
    }
    await cache.fail(entry, error.status);
    const document = await documents.held(chatId);
    if (document) changes.emit({ type: "document", document });
    changes.emit({ type: "refused", chatId });
    return "done";
  }

  /** The turn that runs is one that we didn't know of. */
  async #awaitEnd(entry: OutboxEntry): Promise<Outcome> {
    const { documents, watch } = this.#parts;
    try {
      await documents.refreshDocument(entry.chatId);
      await watch(entry.chatId);
    } catch {
      return "again";
    }
    if (!this.#mustWait(entry)) return "again";
    this.#awaited.add(entry.chatId);
    return "done";
  }

  /** The service keeps the message until the device that has to work on it is back. */
  async #leaveForDevice(entry: WaitingMessage & OutboxEntry): Promise<Outcome | undefined> {
    const { requests, documents, changes } = this.#parts;
    const { chatId, submission } = entry;
    const document = await documents.held(chatId);
    const targetDeviceId = submission.targetDeviceId ?? document?.chat.targetDeviceId;
    try {
      await requests.request(`${sessionPath(chatId)}/wake-queue`, "POST", {
        ...submission,
        requiresBrowser: false,
        ...(targetDeviceId && { targetDeviceId }),
      });
    } catch (error) {
      const isSentInCircles = error instanceof WorkspaceHttpError && isDeviceAway(error);
      return isSentInCircles ? this.#report(error) : this.#settle(entry, error);
    }
    await (await this.#parts.cache).drop(entry);
    if (document) changes.emit({ type: "document", document });
    return undefined;
  }

  #report(error: unknown): Outcome {
    if (this.#parts.requests.signal.aborted) return "done";
    this.#parts.changes.report("outbox", error);
    this.#tryLater();
    return "again";
  }

  #tryLater(): void {
    if (!this.#canSend) return;
    clearTimeout(this.#retry);
    this.#retry = setTimeout(this.flush, retryPause);
  }
}

/** The service will never take it. Who isn't signed in, or too quick, may still be heard later. */
const isRefusal = ({ status }: WorkspaceHttpError) =>
  status >= 400 && status < 500 && ![401, 408, 429].includes(status);

const deviceCodes = new Set([
  "device_offline",
  "local_workspace_requires_device",
  "source_device_required",
]);
const isDeviceAway = ({ code = "" }: WorkspaceHttpError) => deviceCodes.has(code);
