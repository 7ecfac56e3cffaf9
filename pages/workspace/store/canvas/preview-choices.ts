import { isAbsolutePath } from "@zundra/protocol/paths";
import { isRecord } from "@zundra/protocol/values";
import type { Composer } from "../composer/composer.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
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

export interface PreviewChoicesOptions {
  state: WorkspaceState;
  stored: StoredSettings;
  /** Its session stays the same object when a new chat becomes a real one. */
  composer: Pick<Composer, "session">;
}

/** For each chat whether something may open beside it unasked. */
export class PreviewChoices {
  readonly #options: PreviewChoicesOptions;
  /** Those of chats that didn't exist yet. */
  readonly #ofNewChats = new WeakMap<object, PreviewChoice>();

  constructor(options: PreviewChoicesOptions) {
    this.#options = options;
  }

  get current(): PreviewChoice {
    const { stored, composer } = this.#options;
    const key = this.#key;
    const own = key && stored.read(key);
    if (!isRecord(own)) return this.#ofNewChats.get(composer.session) ?? {};
    const { manual, dismissed, root } = own;
    return {
      manual: manual === true,
      dismissed: dismissed === true,
      ...(isAbsolutePath(root) && { root }),
    };
  }

  save(change: PreviewChoice): void {
    const { stored, composer } = this.#options;
    const choice = { ...this.current, ...change };
    const key = this.#key;
    if (key) stored.save(key, choice);
    else this.#ofNewChats.set(composer.session, choice);
  }

  get #key(): string | undefined {
    const { selected } = this.#options.state.getSnapshot();
    return selected === null ? undefined : `previewChoice.v1:${selected}`;
  }
}
