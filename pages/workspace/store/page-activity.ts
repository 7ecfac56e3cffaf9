import type { ComposerWork } from "./composer-work.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import type { WorkspaceApi } from "./workspace-api.ts";
import type { WorkspaceState } from "./workspace-state.ts";

const isAtWork = ({ draft, attachments, requests, chats }: WorkspaceSnapshot): boolean =>
  draft.trim() !== "" ||
  attachments.length > 0 ||
  requests.length > 0 ||
  chats.some(({ status }) => status === "running" || status === "waiting");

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
      const isActive = work.isAnySessionBusy || isAtWork(now);
      if (isActive === told) return;
      told = isActive;
      api?.uiUpdates?.activity?.(isActive);
    },
  });
}
