import type { WorkspaceSnapshot } from "./snapshot.ts";
import type { WorkspaceController } from "./workspace-controller.ts";

/** The store, as components look at it. */
export interface Outlook extends Pick<WorkspaceController, "getSnapshot" | "subscribe"> {
  store: WorkspaceController;
}

/** The store as one of its chats sees it: while that chat isn't the open one, nothing changes. */
export class ChatOutlook implements Outlook {
  readonly store: WorkspaceController;
  readonly #chatId: string;
  readonly #listeners = new Set<() => void>();
  #last: WorkspaceSnapshot;
  #leave: (() => void) | undefined;

  constructor(store: WorkspaceController, chatId: string) {
    this.store = store;
    this.#chatId = chatId;
    this.#last = store.getSnapshot();
  }

  readonly getSnapshot = (): WorkspaceSnapshot => {
    const now = this.store.getSnapshot();
    if (now.chat?.id === this.#chatId) this.#last = now;
    return this.#last;
  };

  readonly subscribe = (listener: () => void): (() => void) => {
    const own = () => listener();
    this.#listeners.add(own);
    this.#leave ??= this.store.subscribe(this.#tell);
    return () => {
      this.#listeners.delete(own);
      if (this.#listeners.size > 0) return;
      this.#leave?.();
      this.#leave = undefined;
    };
  };

  readonly #tell = (): void => {
    if (this.store.getSnapshot().chat?.id !== this.#chatId) return;
    // Who comes while the others are called has seen the newest snapshot already.
    const listeners = [...this.#listeners];
    for (const listener of listeners) listener();
  };
}
