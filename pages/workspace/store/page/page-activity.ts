import { isAnyChatActive } from "../chat-list/active-chats.ts";
import type { ComposerWork } from "../composer-work.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

const isWriting = ({ draft, attachments }: WorkspaceSnapshot): boolean =>
  draft.trim() !== "" || attachments.length > 0;

interface ReportOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  work: ComposerWork;
}

/** Tells the main process whether the page may be replaced by a newer one without loss. */
export function reportActivity({ api, state, work }: ReportOptions): void {
  let told = false;
  state.addRule({
    act(now) {
      const isActive =
        work.isAnySessionBusy ||
        isWriting(now) ||
        now.requests.length > 0 ||
        isAnyChatActive(now.chats);
      if (isActive === told) return;
      told = isActive;
      api?.uiUpdates?.activity?.(isActive);
    },
  });
}
