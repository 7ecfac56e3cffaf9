import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { NewestRequest } from "../newest-request.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

/** The messages that wait in the chat that is shown. */
export class QueueView {
  readonly #state: WorkspaceState;
  readonly #reads = new NewestRequest();

  constructor(api: WorkspaceApi | undefined, state: WorkspaceState) {
    this.#state = state;
    state.addRule({
      settle: ({ selected, queueState }) =>
        queueState && queueState.chatId !== selected ? { queueState: undefined } : undefined,
      act: ({ selected }, before) => {
        if (selected === before.selected) return;
        const isNewest = this.#reads.begin();
        const read = selected === null ? undefined : api?.messageQueue?.state?.(selected);
        read?.then(
          (queueState) => isNewest() && state.commit({ queueState }),
          // Its next change brings it.
          () => undefined,
        );
      },
    });
  }

  readonly updated = ({ chatId, state }: Extract<WorkbenchEvent, { type: "queue-updated" }>) => {
    if (this.#state.getSnapshot().selected !== chatId) return;
    this.#reads.overtake();
    this.#state.commit({ queueState: state });
  };
}
