import { isChatActive } from "@zundra/protocol/chat-list";
import type { ComposerWork } from "./composer-work.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import type { WorkspaceApi } from "./workspace-api.ts";
import type { WorkspaceState } from "./workspace-state.ts";

const isWriting = ({ draft, attachments }: WorkspaceSnapshot): boolean =>
  draft.trim() !== "" || attachments.length > 0;

const isAnyActive = (chats: WorkspaceSnapshot["chats"]): boolean => chats.some(isChatActive);

interface ReportOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  work: ComposerWork;
}

/** Tells the main process whether the page may be replaced by a newer one without loss. */
export function reportActivity({ api, state, work }: ReportOptions): void {
  let told = false;
  let isAgentAtWork = isAnyActive(state.getSnapshot().chats);
  state.addRule({
    act(now, before) {
      // There may be thousands, and few changes concern them.
      if (now.chats !== before.chats) isAgentAtWork = isAnyActive(now.chats);
      const isActive =
        work.isAnySessionBusy || isWriting(now) || now.requests.length > 0 || isAgentAtWork;
      if (isActive === told) return;
      told = isActive;
      api?.uiUpdates?.activity?.(isActive);
    },
  });
}
