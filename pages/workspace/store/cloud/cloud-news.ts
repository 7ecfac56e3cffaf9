import type { RefusedMessages } from "../sending/refused-messages.ts";
import type { WorkspaceEvent } from "../workspace-api.ts";
import type { WorkspaceController } from "../workspace-controller.ts";
import type { CloudEvent } from "./cloud-events.ts";
import type { SyncHealth } from "./sync-health.ts";

export interface CloudFamilies {
  families: Pick<
    WorkspaceController,
    "settings" | "devices" | "records" | "chatList" | "projects" | "requests"
  >;
  refusedMessages: Pick<RefusedMessages, "takeBack">;
  syncHealth: Pick<SyncHealth, "told">;
}

/** What can't be read now is read with the next event, or when the page needs it. */
const refresh = (reading: Promise<void>) => void reading.catch(() => undefined);

/** Brings what only a workspace of the cloud tells to the families that it concerns. */
export function hearCloud(event: WorkspaceEvent, options: CloudFamilies): void {
  const { refusedMessages, syncHealth } = options;
  const { settings, devices, records, chatList, projects, requests } = options.families;
  switch (event.type) {
    case "workspace-requests":
      requests.reading(event.chatId)(event.requests);
      break;
    case "chat-replaced":
      records.missed(event.chatId);
      break;
    case "chat-list-updated":
      if (event.rows) chatList.rowsUpdated(event.rows);
      else refresh(chatList.refreshList());
      break;
    case "workspace-settings":
      refresh(settings.refreshSettings());
      break;
    case "devices-updated":
      devices.told(event.devices);
      refresh(settings.refreshSettings());
      refresh(projects.refreshProjects());
      break;
    case "message-refused":
      void refusedMessages.takeBack();
      break;
    case "workspace-sync-state":
    case "draft-sync-state":
      syncHealth.told(event);
      break;
    case "attention.notice":
    case "attention.dismiss":
      chatList.marked(chatOf(event), event.type === "attention.notice");
      break;
    default:
  }
}

const chatOf = (event: Extract<CloudEvent, { type: "attention.notice" | "attention.dismiss" }>) =>
  event.type === "attention.notice" ? event.notice.target.chatId : event.chatId;
