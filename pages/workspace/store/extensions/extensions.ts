import type { Translate } from "@zundra/localization/strings";
import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import { assistantErrorText } from "../../facts/errors/assistant-error-text.ts";
import { keepUnchanged } from "../keep-unchanged.ts";
import type { Notices } from "../notices.ts";
import { NewestRequest } from "../newest-request.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface ExtensionsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice">;
}

type Edit = (list: ExtensionsSnapshot) => ExtensionsSnapshot;
type ServersToAsk = "new" | "failed";

/** What agents can use, as long as something shows it. What the user changes shows at once. */
export class Extensions {
  readonly #options: ExtensionsOptions;
  readonly #newest = new NewestRequest();
  /** As it was read last. */
  #read: ExtensionsSnapshot | undefined;
  /** Changes that are under way; each stands until it is read. */
  #edits: readonly Edit[] = [];
  /** What each viewer wants to know of servers. */
  readonly #viewers = new Set<{ ask: ServersToAsk | undefined }>();

  constructor(options: ExtensionsOptions) {
    this.#options = options;
  }

  /** Keeps the list up to date until the returned function is called. */
  readonly watch = (ask?: ServersToAsk): (() => void) => {
    const viewer = { ask };
    this.#viewers.add(viewer);
    const load = () => void this.load(ask);
    load();
    window.addEventListener("focus", load);
    return () => {
      this.#viewers.delete(viewer);
      window.removeEventListener("focus", load);
    };
  };

  /** Never fails. With `ask`, servers that nobody has asked for their tools yet are started for it. */
  readonly load = async (ask?: ServersToAsk): Promise<void> => {
    const { api, state, translate } = this.#options;
    if (!api?.extensions?.list) {
      state.commit({ extensionsError: translate("tools.previewNote") });
      return;
    }
    const isNewest = this.#newest.begin();
    try {
      const read = await api.extensions.list(ask);
      if (!isNewest()) return;
      this.#read = keepUnchanged(this.#read, read);
      this.#show();
      state.commit({ extensionsError: "" });
    } catch (error) {
      if (isNewest()) state.commit({ extensionsError: assistantErrorText(error, translate) });
    }
  };

  /** Shows `edit` while `act` is at work. What fails is told, and shows as it was. */
  readonly change = (edit: Edit, act: () => Promise<unknown> | undefined): void =>
    void this.#change(edit, act);

  changed(): void {
    const [viewer, ...others] = this.#viewers;
    if (viewer) void this.load([viewer, ...others].find(({ ask }) => ask)?.ask);
  }

  /** What is shown goes with everything else of the account, in one step. */
  forgetAccount(): void {
    this.#newest.overtake();
    this.#read = undefined;
  }

  async #change(edit: Edit, act: () => Promise<unknown> | undefined): Promise<void> {
    this.#edits = [...this.#edits, edit];
    this.#show();
    try {
      await act();
      // Should it not be read now, it still stands.
      if (this.#read) this.#read = edit(this.#read);
      await this.load("new");
    } catch (error) {
      const { notices, translate } = this.#options;
      notices.setNotice(assistantErrorText(error, translate), true);
      void this.load();
    } finally {
      this.#edits = this.#edits.filter((other) => other !== edit);
      this.#show();
    }
  }

  #show(): void {
    const read = this.#read;
    const extensions = read && this.#edits.reduce((list, edit) => edit(list), read);
    this.#options.state.commit({ extensions });
  }
}
