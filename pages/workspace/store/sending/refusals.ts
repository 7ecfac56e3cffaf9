import type { Translate } from "@zundra/localization/strings";
import type { Agents } from "../agents/agents.ts";
import type { Notices } from "../notices.ts";
import type { Ui } from "../ui.ts";
import type { Refusal } from "./send-refusals.ts";

export interface RefusalsOptions {
  translate: Translate;
  notices: Pick<Notices, "setNotice">;
  ui: Pick<Ui, "setUi">;
  agents: Pick<Agents, "openGeminiAccess">;
}

/** Tells why something can't be sent, and leads to where that can be changed. */
export class Refusals {
  readonly #options: RefusalsOptions;

  constructor(options: RefusalsOptions) {
    this.#options = options;
  }

  tell({ text, parameters, isError, opens }: Refusal): void {
    const { translate, notices, ui, agents } = this.#options;
    if (opens === "access") agents.openGeminiAccess({ fromSendAttempt: true });
    if (opens === "accounts") {
      ui.setUi({ settingsOpen: true, settingsTab: "models", settingsSection: "agentAccounts" });
    }
    if (text) notices.setNotice(translate(text, parameters), isError);
  }
}
