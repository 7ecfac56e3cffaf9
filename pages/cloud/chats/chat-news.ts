import type { TurnItem } from "@zundra/protocol/records/turn";
import type { SessionDocument, SessionEvent } from "@zundra/protocol/session";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import type { ChatsOfThisDevice } from "./chat-additions.ts";
import { keptByCloud, requestsView, summaryView, titleOf, turnView } from "./chat-view.ts";

type Told = Pick<FacadeContext, "host" | "emit" | "synced" | "unavailable" | "onAccount">;
type RestListener = (document: SessionDocument) => void;

const isBusy = ({ chat }: SessionDocument) =>
  chat.status === "running" || chat.status === "waiting";

/**
 * Tells the page what happens in the chats that the session client follows. A word that an agent says
 * is passed on as it came: no cache is read for it and no chat is built anew.
 */
export class ChatNews {
  readonly #context: Told;
  readonly #additions: ChatsOfThisDevice;
  readonly #atRest: RestListener[] = [];
  /** By chat: what is still to be told, in order. */
  readonly #telling = new Map<string, Promise<void>>();
  readonly #busy = new Set<string>();
  #order = 0;
  #shown: { chatId: string | null; title?: string } = { chatId: null };

  constructor(context: Told, additions: ChatsOfThisDevice) {
    this.#context = context;
    this.#additions = additions;
    context.onAccount((account) => {
      account.client.onChange((change) => {
        if (change.type === "document") this.changed(change, account);
      });
      account.onEnd(() => {
        this.#telling.clear();
        this.#busy.clear();
        this.#shown = { chatId: null };
      });
    });
  }

  readonly onChatAtRest = (listener: RestListener): void => void this.#atRest.push(listener);

  /** Which chat the window shows: it alone hears what is under way in a turn, and names the window. */
  shown(chatId: string | null, { uid, client }: CloudAccount): void {
    this.#shown = { chatId };
    const document = chatId === null ? undefined : client.documents.live(chatId);
    // Without a chat the window has the name of a new one; that of an unread one is told once it is read.
    const title = document ? this.#titleOf(document) : chatId === null ? null : undefined;
    if (title) this.#shown.title = title;
    this.#context.host.workspaceCloud?.selectedChat?.(uid, chatId, title);
  }

  get shownChat(): string | null {
    return this.#shown.chatId;
  }

  /** `event`: the only thing that is new in the document. */
  changed(
    { document, event }: { document: SessionDocument; event?: SessionEvent | undefined },
    account: CloudAccount,
  ): void {
    const { id } = document.chat;
    const before = this.#telling.get(id);
    if (event && !before) {
      this.#tell(document, event, account);
      return;
    }
    const telling = (async () => {
      await before;
      if (!event) await this.#additions.read(document, account);
      if (account.isCurrent()) this.#tell(document, event, account);
    })();
    const settled = telling.then(
      () => this.#context.synced(`document:${id}`),
      () => {
        if (!account.isCurrent()) return;
        this.#context.unavailable(`document:${id}`, "Could not read the workspace cache.");
        // The page asks again until it has the chat.
        this.#context.emit({ type: "chat-replaced", chatId: id });
      },
    );
    this.#telling.set(id, settled);
    void settled.finally(() => {
      if (this.#telling.get(id) === settled) this.#telling.delete(id);
    });
  }

  #tell(document: SessionDocument, event: SessionEvent | undefined, account: CloudAccount): void {
    switch (event?.kind) {
      case "turn.item":
      case "turn.delta":
        if (document.chat.id === this.#shown.chatId) this.#tellWork(document, event);
        return;
      case "request.opened":
        for (const request of requestsView([event.request])) {
          this.#context.emit({ type: "request", request });
        }
        return;
      case "request.closed":
        this.#context.emit({
          type: "request-resolved",
          id: event.requestId,
          chatId: document.chat.id,
        });
        return;
      default:
        this.#tellChat(document, event?.kind === "turn.updated" ? event.turn.id : undefined);
        if (!event) this.#tellMore(document);
        this.tellTitle(document, account);
        this.follow(document);
    }
  }

  #tellChat(document: SessionDocument, turnId = document.turns.at(-1)?.id): void {
    const { id: chatId } = document.chat;
    const additions = this.#additions.last(chatId);
    const turn = document.turns.find(({ id }) => id === turnId);
    this.#context.emit({
      type: "chat-updated",
      chatId,
      order: this.#next(),
      chat: summaryView(document, additions),
      ...(turn && { turn: turnView(turn, additions.localTurns?.get(turn.id)) }),
    });
  }

  #tellMore({ chat: { id: chatId }, requests }: SessionDocument): void {
    const { emit } = this.#context;
    emit({ type: "workspace-requests", chatId, requests: requestsView(requests) });
    emit({ type: "chat-replaced", chatId });
  }

  #tellWork(
    { chat: { id: chatId }, turns }: SessionDocument,
    event: Extract<SessionEvent, { kind: "turn.item" | "turn.delta" }>,
  ): void {
    const { turnId } = event;
    const itemId = event.kind === "turn.item" ? event.item.id : event.itemId;
    const turn = turns.findLast(({ id }) => id === turnId);
    const item = turn?.items.findLast(({ id }) => id === itemId);
    const hasOwnItems = this.#additions.last(chatId).localTurns?.get(turnId);
    if (!item || (hasOwnItems && !keptByCloud.has(item.type))) return;
    const { text = "" } = item;
    const news =
      event.kind === "turn.item"
        ? { items: [item as TurnItem] }
        : {
            grown: [
              {
                id: itemId,
                field: "text" as const,
                at: text.length - event.text.length,
                text: event.text,
              },
            ],
          };
    this.#context.emit({ type: "turn-changed", chatId, order: this.#next(), turnId, ...news });
  }

  #titleOf(document: SessionDocument): string {
    return titleOf(document, this.#additions.last(document.chat.id).waiting ?? []);
  }

  /** The main process names windows after their chats. */
  tellTitle(document: SessionDocument, { uid }: CloudAccount): void {
    const { id } = document.chat;
    if (id !== this.#shown.chatId) return;
    const title = this.#titleOf(document);
    if (title === this.#shown.title) return;
    this.#shown.title = title;
    this.#context.host.workspaceCloud?.selectedChat?.(uid, id, title);
  }

  /** Notices when the chat comes to rest. */
  follow(document: SessionDocument): void {
    const { id } = document.chat;
    const wasBusy = this.#busy.has(id);
    if (isBusy(document)) this.#busy.add(id);
    else if (this.#busy.delete(id) && wasBusy) {
      for (const listener of this.#atRest) listener(document);
      this.#context.emit({ type: "usage-updated" });
    }
  }

  #next(): number {
    this.#order += 1;
    return this.#order;
  }
}
