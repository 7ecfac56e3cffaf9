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

  /** Gives the next other place in a direction that is still there; nothing at either end. */
  step(step: -1 | 1, isGone: (chatId: string) => boolean): Entry | undefined {
    const { module, selected, navigation } = this.#state.getSnapshot();
    const { entries } = navigation;
    const isElsewhere = ({ module: other, chatId }: Entry) =>
      (other !== module || chatId !== selected) && (chatId === null || !isGone(chatId));
    let cursor = navigation.cursor + step;
    for (let next = entries[cursor]; next && !isElsewhere(next); next = entries[cursor]) {
      cursor += step;
    }
    const entry = entries[cursor];
    if (entry) this.#state.commit({ navigation: { entries, cursor } });
    return entry;
  }
}
