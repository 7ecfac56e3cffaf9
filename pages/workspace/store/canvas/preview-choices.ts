import { isAbsolutePath } from "@zundra/protocol/paths";
import { isRecord } from "@zundra/protocol/values";
import type { StoredSettings } from "../stored-settings.ts";
import type { WorkspaceState } from "../workspace-state.ts";

/** What the user thinks of things that open by themselves. */
interface PreviewChoice {
  /** The user has opened something, which is to stay. */
  manual?: boolean;
  /** The user has closed the canvas, which is to stay closed. */
  dismissed?: boolean;
  /** The project that was looked at last. */
  root?: string;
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
    if (!isRecord(stored)) return {};
    const { manual, dismissed, root } = stored;
    return {
      manual: manual === true,
      dismissed: dismissed === true,
      ...(isAbsolutePath(root) && { root }),
    };
  }

  save(choice: PreviewChoice): void {
    const key = this.#key;
    if (key) this.#stored.save(key, { ...this.current, ...choice });
  }

  /** A new chat has nothing yet that could open. */
  get #key(): string | undefined {
    const { selected } = this.#state.getSnapshot();
    return selected === null ? undefined : `previewChoice.v1:${selected}`;
  }
}
