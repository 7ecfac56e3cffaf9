import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceState } from "../workspace-state.ts";

type Entry = WorkspaceSnapshot["navigation"]["entries"][number];

/** Where the user has been, and the way back. */
export class Navigation {
  readonly #state: WorkspaceState;

  constructor(state: WorkspaceState) {
    this.#state = state;
  }

  /** The user is somewhere else now. What lay ahead is forgotten. */
  record(): void {
    const { module, selected: chatId, navigation } = this.#state.getSnapshot();
    const { entries, cursor } = navigation;
    const last = entries[cursor];
    if (last?.module === module && last.chatId === chatId) return;
    const kept = [...entries.slice(0, cursor + 1), { module, chatId }];
    this.#state.commit({ navigation: { entries: kept, cursor: cursor + 1 } });
  }

  /** Gives what comes next in a direction; nothing at either end. */
  step(step: -1 | 1): Entry | undefined {
    const { entries, cursor } = this.#state.getSnapshot().navigation;
    const entry = entries[cursor + step];
    if (entry) this.#state.commit({ navigation: { entries, cursor: cursor + step } });
    return entry;
  }
}
