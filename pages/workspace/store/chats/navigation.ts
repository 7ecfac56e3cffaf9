import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceState } from "../workspace-state.ts";

type Entry = WorkspaceSnapshot["navigation"]["entries"][number];

/** Where the user has been, and the way back. */
export class Navigation {
  readonly #state: WorkspaceState;
  /** The way itself leaves no traces. */
  #isStepping = false;

  constructor(state: WorkspaceState) {
    this.#state = state;
  }

  get isStepping(): boolean {
    return this.#isStepping;
  }

  /** The user is somewhere else now. What lay ahead is forgotten. */
  record(): void {
    const { module, selected: chatId, navigation } = this.#state.getSnapshot();
    const { entries, cursor } = navigation;
    const last = entries[cursor];
    if (this.#isStepping || (last?.module === module && last.chatId === chatId)) return;
    const kept = [...entries.slice(0, cursor + 1), { module, chatId }];
    this.#state.commit({ navigation: { entries: kept, cursor: cursor + 1 } });
  }

  /** Nothing at either end. */
  step(step: -1 | 1, show: (entry: Entry) => void): void {
    const { entries, cursor } = this.#state.getSnapshot().navigation;
    const entry = entries[cursor + step];
    if (!entry) return;
    this.#state.commit({ navigation: { entries, cursor: cursor + step } });
    this.#isStepping = true;
    try {
      // What is shown is decided at once; only its content comes later.
      show(entry);
    } finally {
      this.#isStepping = false;
    }
  }
}
