import { moduleForChat } from "@zundra/protocol/chat-list";
import type { DraftEntry } from "@zundra/protocol/records/drafts";
import type { Composer } from "../composer/composer.ts";
import { draftKey, separateDraftKey } from "../drafts/draft-keys.ts";
import type { Drafts } from "../drafts/drafts.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

interface RefusedMessagesOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  composer: Composer;
  drafts: Pick<Drafts, "persistAtOnce">;
}

/** Messages that waited for the service and were refused by it come back to where they were written. */
export class RefusedMessages {
  readonly #options: RefusedMessagesOptions;
  #taking: Promise<void> = Promise.resolve();
  /** Are in the composer again, though maybe not saved there yet. */
  readonly #back = new Set<string>();

  constructor(options: RefusedMessagesOptions) {
    this.#options = options;
  }

  /** What can't be taken back now is asked for again with the next refusal, or when the page is opened. */
  readonly takeBack = (): Promise<void> => {
    this.#taking = this.#taking.then(() => this.#takeAll()).catch(() => undefined);
    return this.#taking;
  };

  async #takeAll(): Promise<void> {
    const { api, state, drafts } = this.#options;
    const isSameAccount = state.noteAccount();
    const refused = (await api?.chats?.refused?.()) ?? [];
    for (const { chatId, clientMessageId, isChatGone } of refused) {
      if (!isSameAccount()) return;
      await api?.chats?.withdraw?.(
        chatId,
        clientMessageId,
        async ({ text: draft, attachments }) => {
          if (!isSameAccount()) throw new Error("Workspace changed before saving draft.");
          if (!this.#back.has(clientMessageId)) {
            this.#back.add(clientMessageId);
            if (isChatGone) this.#keep(null, { draft, attachments: [] });
            else this.#giveBack(chatId, { draft, attachments: [...attachments] });
          }
          await drafts.persistAtOnce();
        },
      );
    }
  }

  #giveBack(chatId: string, message: Pick<DraftEntry, "draft" | "attachments">): void {
    const { state, composer } = this.#options;
    const row = state.getSnapshot().chats.find(({ id }) => id === chatId);
    const known = composer.sessionOf(row ? moduleForChat(row) : "work", chatId);
    if (known) composer.giveBack(known, message);
    else this.#keep(chatId, message);
    if (known && composer.isCurrent({ session: known })) composer.showRecovery();
  }

  #keep(selected: string | null, message: Pick<DraftEntry, "draft" | "attachments">): void {
    const { state, composer } = this.#options;
    const { agent, config, chats } = state.getSnapshot();
    const row = chats.find(({ id }) => id === selected);
    const module = row ? moduleForChat(row) : "work";
    composer.keepAside({
      ...message,
      key: selected === null ? separateDraftKey(module) : draftKey({ module, selected }),
      module,
      agent: row?.agent ?? agent,
      config,
      selected,
      stagedChatId: null,
      projectId: null,
    });
  }
}
