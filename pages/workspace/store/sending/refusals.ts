import type { Translate } from "@zundra/localization/strings";
import type { Agents } from "../agents/agents.ts";
import { focusPreparation } from "../composer/focus-prompt.ts";
import type { Notices } from "../notices.ts";
import type { Ui } from "../ui.ts";
import type { Notice, WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { Refusal } from "./send-refusals.ts";

export interface RefusalsOptions {
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice">;
  ui: Pick<Ui, "setUi">;
  agents: Pick<Agents, "openGeminiAccess">;
}

/** What the user was told, and how to find out whether it is still so. */
interface Told {
  notice: Notice | null;
  text: string;
  find: (snapshot: WorkspaceSnapshot) => Refusal | undefined;
}

/** Tells why something can't be sent, as long as it is so, and leads to where that can be changed. */
export class Refusals {
  readonly #options: RefusalsOptions;
  #told: Told | undefined;

  constructor(options: RefusalsOptions) {
    this.#options = options;
    options.state.addRule({
      settle: (next) => (this.#isOver(next) ? { notice: null } : undefined),
    });
  }

  /** `find`: why the same can't be sent in another snapshot. */
  tell(refusal: Refusal, find: Told["find"]): void {
    const { text, parameters, isError, opens } = refusal;
    const { state, translate, notices, ui, agents } = this.#options;
    if (opens === "access") agents.openGeminiAccess({ fromSendAttempt: true });
    if (opens === "accounts") {
      ui.setUi({ settingsOpen: true, settingsTab: "models", settingsSection: "agentAccounts" });
    }
    if (opens === "preparation" && focusPreparation()) return;
    if (!text) return;
    notices.setNotice(translate(text, parameters), isError);
    this.#told = { notice: state.getSnapshot().notice, text, find };
  }

  #isOver(next: WorkspaceSnapshot): boolean {
    const told = this.#told;
    if (!told) return false;
    const isShown = told.notice !== null && next.notice === told.notice;
    const isOver = isShown && told.find(next)?.text !== told.text;
    if (!isShown || isOver) this.#told = undefined;
    return isOver;
  }
}
