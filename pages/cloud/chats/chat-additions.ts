import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { SessionDocument } from "@zundra/protocol/session";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import type { ChatAdditions } from "./chat-view.ts";

/**
 * What this device adds to the chats of the cloud: messages that wait, and what it knows of the turns
 * that it worked on.
 */
export class ChatsOfThisDevice {
  readonly #host: FacadeContext["host"];
  /** By chat, then by turn; null where this device knows nothing. */
  readonly #turns = new Map<string, Map<string, TurnRecord | null>>();
  readonly #last = new Map<string, ChatAdditions>();

  constructor({ host, onAccount }: Pick<FacadeContext, "host" | "onAccount">) {
    this.#host = host;
    onAccount((account) => {
      account.client.onChange((change) => {
        if (change.type === "left") this.forget(change.chatId);
      });
      account.onEnd(() => {
        this.#turns.clear();
        this.#last.clear();
      });
    });
  }

  /** What was read last; so nothing is asked for a single word that an agent says. */
  last(chatId: string): ChatAdditions {
    return this.#last.get(chatId) ?? {};
  }

  async read(document: SessionDocument, account: CloudAccount): Promise<ChatAdditions> {
    const { id, storageMode } = document.chat;
    const [waiting, local] = await Promise.all([
      account.client.outbox.pending(id),
      storageMode === "local" ? this.#readLocal(document, account) : {},
    ]);
    account.ensureCurrent();
    const additions = { waiting, ...local };
    this.#last.set(id, additions);
    return additions;
  }

  /** The device goes on with a turn. */
  turnUpdated(chatId: string, turn: TurnRecord): void {
    this.#turnsOf(chatId).set(turn.id, turn);
  }

  forget(chatId: string): void {
    this.#turns.delete(chatId);
    this.#last.delete(chatId);
  }

  async #readLocal(
    { chat, turns }: SessionDocument,
    { uid }: CloudAccount,
  ): Promise<ChatAdditions> {
    const { localTurn, localState } = this.#host.workspaceCloud ?? {};
    const known = this.#turnsOf(chat.id);
    if (localTurn) {
      const missing = turns.filter(({ id }) => !known.has(id));
      await Promise.all(
        missing.map(async ({ id }) => {
          // The cloud has the chat, too: nobody has to do without it for what can't be read here.
          const turn = await localTurn(uid, chat.id, id).catch(() => undefined);
          // An event may have told more meanwhile.
          if (turn !== undefined && !known.has(id)) known.set(id, turn);
        }),
      );
    }
    const state = await localState?.(uid, chat.id).catch(() => undefined);
    return { localTurns: known, additionalDirectories: state?.additionalDirectories };
  }

  #turnsOf(chatId: string): Map<string, TurnRecord | null> {
    const known = this.#turns.get(chatId) ?? new Map<string, TurnRecord | null>();
    this.#turns.set(chatId, known);
    return known;
  }
}
