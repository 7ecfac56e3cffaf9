import type { Translate } from "@zundra/localization/strings";
import { syncErrorText } from "../chat-view/error-feedback.ts";
import type { CloudEvent } from "./cloud-events.ts";

type SyncEvent = Extract<CloudEvent, { type: "workspace-sync-state" | "draft-sync-state" }>;

/** What of the account's workspace isn't the same here and in the cloud at the moment, and why. */
export class SyncHealth {
  readonly #translate: Translate;
  readonly #issues = new Map<string, string>();

  constructor(translate: Translate) {
    this.#translate = translate;
  }

  get issues(): { source: string; message: string }[] {
    return [...this.#issues].map(([source, message]) => ({ source, message }));
  }

  readonly told = (event: SyncEvent): void => {
    const source = event.type === "draft-sync-state" ? "drafts" : event.source;
    if (event.state === "synced") this.#issues.delete(source);
    else this.#issues.set(source, syncErrorText(event.message ?? "", this.#translate));
  };

  forgetAccount(): void {
    this.#issues.clear();
  }
}
