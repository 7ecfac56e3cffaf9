import type { EventArguments } from "@zundra/protocol/page-api/types";
import type { Chats } from "../chats/chats.ts";
import type { Ui } from "../ui.ts";
import type { WorkspaceState } from "../workspace-state.ts";

type Link = EventArguments<"app:deep-link">[0];

interface LinksOptions {
  state: WorkspaceState;
  ui: Pick<Ui, "setUi">;
  chats: Pick<Chats, "openCloudNotice" | "takeNotificationTarget">;
}

/** Follows the links that lead from outside into the page, once somebody has signed in. */
export class Links {
  readonly #options: LinksOptions;
  /** Came before that. */
  #awaited: Link | undefined;

  constructor(options: LinksOptions) {
    this.#options = options;
  }

  readonly follow = (link: Link): void => {
    const { state, ui, chats } = this.#options;
    if (!state.getSnapshot().initialized) this.#awaited = link;
    else if (link.kind === "chat") {
      const { chatId, requestId } = link;
      void chats.openCloudNotice({ chatId, requestId });
    } else {
      const { tab, section = null } = link;
      ui.setUi({ settingsOpen: true, settingsTab: tab, settingsSection: section });
    }
  };

  /** The page can be used now. */
  readonly loaded = (): void => {
    const awaited = this.#awaited;
    this.#awaited = undefined;
    if (awaited) this.follow(awaited);
    else void this.#options.chats.takeNotificationTarget();
  };
}
