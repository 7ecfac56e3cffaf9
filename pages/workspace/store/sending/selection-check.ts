import type { Translate } from "@zundra/localization/strings";
import { chatOrConfig } from "../../facts/open-chat.ts";
import type { ChatList } from "../chat-list/chat-list.ts";
import type { ComposerCapture } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { Notices } from "../notices.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { viewOf } from "./session-view.ts";

export interface SelectionCheckOptions {
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice">;
  records: Pick<Records, "get">;
  composer: Pick<Composer, "isCurrent">;
  chatList: ChatList;
}

/** Who answers, as far as the chat's record has it. */
function selectionOf(snapshot: WorkspaceSnapshot) {
  const { model, effort, executionMode = "default", customAgent = "" } = chatOrConfig(snapshot);
  return { agent: snapshot.agent, model, effort, executionMode, customAgent };
}

const textOf = (snapshot: WorkspaceSnapshot) => {
  const { permission, scope, cwd } = chatOrConfig(snapshot);
  return JSON.stringify([selectionOf(snapshot), permission, scope, cwd]);
};

/** Makes sure that a message goes to the agent and the model that the user sees. */
export class SelectionCheck {
  readonly #options: SelectionCheckOptions;

  constructor(options: SelectionCheckOptions) {
    this.#options = options;
  }

  /** False when the user has to look first, or is told of a failure. */
  async isConfirmed(capture: ComposerCapture): Promise<boolean> {
    const { translate, notices, composer, chatList } = this.#options;
    const { selected, session } = capture;
    if (selected === null || !chatList.isSelectionUnconfirmed(selected)) return true;
    const before = viewOf(session, this.#options);
    try {
      await chatList.written(selected);
      if (chatList.isSelectionUnconfirmed(selected) && before.chat) {
        await chatList.updateChatMetadata(selected, selectionOf(before));
      }
    } catch {
      // Whoever writes tells of it.
      return false;
    }
    // Nobody can have chosen anything in a chat that is left.
    const isSame =
      !composer.isCurrent(capture) || textOf(viewOf(session, this.#options)) === textOf(before);
    if (isSame && !chatList.isSelectionUnconfirmed(selected)) return true;
    notices.setNotice(translate("feedback.changed.body"), true);
    return false;
  }
}
