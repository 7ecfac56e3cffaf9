import type { Translate } from "@zundra/localization/strings";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { agentNotice } from "./event-notices.ts";
import type { WorkspaceController } from "./workspace-controller.ts";
import type { WorkspaceState } from "./workspace-state.ts";

type Families = Pick<
  WorkspaceController,
  "notices" | "settings" | "records" | "chatList" | "chats" | "projects"
>;

interface WorkbenchEventOptions extends Families {
  state: WorkspaceState;
  translate: Translate;
}

/** Brings what happens in chats, agents and accounts to the families that it concerns. */
export function hearWorkbench(event: WorkbenchEvent, options: WorkbenchEventOptions): void {
  const { state, translate, notices, settings, records, chatList, chats, projects } = options;
  // What can't be read now is read with the next event, or when the page needs it.
  const refresh = (reading: Promise<void>) => void reading.catch(() => undefined);
  switch (event.type) {
    case "chat-updated":
      records.chatUpdated(event);
      chatList.chatUpdated(event);
      break;
    case "turn-changed":
      records.turnChanged(event);
      break;
    case "chat-deleted":
      chats.chatDeleted(event.chatId);
      break;
    case "queue-updated":
      chats.queueUpdated(event);
      break;
    case "projects-updated":
      refresh(projects.refreshProjects());
      break;
    case "agents-updated":
      refresh(settings.refreshSurfaces());
      refresh(settings.refreshSettings());
      break;
    case "key-updated":
      refresh(settings.refreshSettings());
      break;
    case "account-updated":
      settings.applyGoogleSubscription(event);
      refresh(settings.refreshSettings());
      break;
    case "agent-notice": {
      const notice = agentNotice(event, state.getSnapshot(), translate);
      if (notice) state.commit({ notice });
      break;
    }
    case "runtime-session-transition":
      notices.setNotice(event.message);
      break;
    case "engine-stopped":
    case "preview-error":
    case "media-error":
      notices.setNotice(event.message, true);
      break;
    case "queue-problem":
      notices.setNotice(translate("queue.problem"), true);
      break;
    case "usage-problem":
      notices.setNotice(translate("usage.recordProblem"));
      break;
    default:
  }
}
