import { isRecord } from "@zundra/protocol/values";
import type { StoredSettings } from "../stored-settings.ts";
import type { WorkspaceState } from "../workspace-state.ts";

/** What the user thinks of things that open by themselves. */
interface PreviewChoice {
  /** The user has opened something, which is to stay. */
  manual?: true;
  /** The user has closed the canvas, which is to stay closed. */
  dismissed?: true;
}

/** For each chat whether something may open beside it unasked. */
export class PreviewChoices {
  readonly #state: WorkspaceState;
  readonly #stored: StoredSettings;

  constructor(state: WorkspaceState, stored: StoredSettings) {
    this.#state = state;
    this.#stored = stored;
  }

  get current(): PreviewChoice {
    const key = this.#key;
    const stored = key && this.#stored.read(key);
    return isRecord(stored) ? stored : {};
  }

  save(choice: PreviewChoice): void {
    const key = this.#key;
    if (key) this.#stored.save(key, choice);
  }

  /** A new chat has nothing yet that could open. */
  get #key(): string | undefined {
    const { selected } = this.#state.getSnapshot();
    return selected === null ? undefined : `previewChoice.v1:${selected}`;
  }
}
