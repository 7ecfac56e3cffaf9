import type { Translate } from "@zundra/localization/strings";
import { syncErrorText } from "../../facts/errors/error-feedback.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { CloudEvent } from "./cloud-events.ts";

type SyncEvent = Extract<CloudEvent, { type: "workspace-sync-state" | "draft-sync-state" }>;

/** What of the account's workspace isn't the same here and in the cloud at the moment, and why. */
export class SyncHealth {
  readonly #state: WorkspaceState;
  readonly #translate: Translate;
  readonly #issues = new Map<string, string>();

  constructor(state: WorkspaceState, translate: Translate) {
    this.#state = state;
    this.#translate = translate;
  }

  readonly told = (event: SyncEvent): void => {
    const source = event.type === "draft-sync-state" ? "drafts" : event.source;
    const before = this.#issues.get(source);
    if (event.state === "synced") this.#issues.delete(source);
    else this.#issues.set(source, syncErrorText(event.message ?? "", this.#translate));
    if (this.#issues.get(source) !== before) this.#show();
  };

  forgetAccount(): void {
    this.#issues.clear();
  }

  #show(): void {
    this.#state.commit({ syncIssues: [...new Set(this.#issues.values())] });
  }
}
