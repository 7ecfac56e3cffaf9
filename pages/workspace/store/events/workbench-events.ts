import type { Translate } from "@zundra/localization/strings";
import { queueErrorText } from "../../facts/errors/error-feedback.ts";
import { type CloudFamilies, hearCloud } from "../cloud/cloud-news.ts";
import type { NewsOrder } from "../records/news-order.ts";
import type { Outbox } from "../sending/outbox.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { Stops } from "../turns/stops.ts";
import type { WorkspaceEvent } from "../workspace-api.ts";
import type { WorkspaceController } from "../workspace-controller.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { agentNotice } from "./event-notices.ts";

/** The families that hear of it. */
type Families = Pick<
  WorkspaceController,
  | "notices"
  | "settings"
  | "devices"
  | "records"
  | "chatList"
  | "chats"
  | "projects"
  | "agents"
  | "requests"
  | "goals"
  | "previews"
  | "schedules"
  | "sideQuestions"
  | "browser"
  | "assistants"
  | "extensions"
>;

interface WorkbenchEventOptions extends Omit<CloudFamilies, "families"> {
  families: Families;
  outbox: Pick<Outbox, "chatUpdated" | "queueUpdated">;
  stops: Pick<Stops, "chatUpdated">;
  order: NewsOrder;
  state: WorkspaceState;
  translate: Translate;
}

/** Somebody is expected to come back from the browser. */
const isSigningIn = ({ accountConnections }: WorkspaceSnapshot): boolean =>
  Object.values(accountConnections).some((connection) => connection?.phase === "signing-in");

/** What can't be read now is read with the next event, or when the page needs it. */
const refresh = (reading: Promise<void>) => void reading.catch(() => undefined);

/** Brings what happens in chats, agents and accounts to the families that it concerns. */
export function hearWorkbench(event: WorkspaceEvent, options: WorkbenchEventOptions): void {
  const { state, translate, outbox, stops, order, families } = options;
  const { notices, settings, records, chatList, chats, projects } = families;
  const { agents, requests, goals, schedules, previews, sideQuestions } = families;
  switch (event.type) {
    case "chat-updated": {
      const isLate = order.isLate(event);
      records.chatUpdated(event, isLate);
      chatList.chatUpdated(event, isLate);
      outbox.chatUpdated(event);
      if (!isLate) stops.chatUpdated(event);
      break;
    }
    case "turn-changed":
      if (order.isLate(event)) records.missed(event.chatId);
      else records.turnChanged(event);
      break;
    case "chat-deleted":
      chats.chatDeleted(event.chatId);
      requests.chatDeleted(event.chatId);
      sideQuestions.chatDeleted(event.chatId);
      families.browser.chatDeleted(event.chatId);
      families.assistants.chatDeleted(event.chatId);
      break;
    case "request":
      requests.asked(event);
      break;
    case "request-resolved":
      requests.resolved(event);
      break;
    case "goal-updated":
      goals.goalUpdated(event);
      break;
    case "schedules-updated":
      schedules.schedulesUpdated(event);
      break;
    case "schedule-created":
      schedules.scheduleCreated(event);
      break;
    case "schedule-problem":
      schedules.scheduleProblem(event);
      break;
    case "runtime-preparation":
      agents.preparationProgressed(event);
      break;
    case "queue-updated":
      chats.queueUpdated(event);
      outbox.queueUpdated(event);
      break;
    case "project-preview":
      previews.previewChanged(event.state);
      break;
    case "projects-updated":
      refresh(projects.refreshProjects());
      break;
    case "agents-updated":
      families.extensions.changed();
      refresh(settings.refreshSurfaces());
      refresh(settings.refreshSettings());
      break;
    case "extensions-updated":
      families.extensions.changed();
      break;
    case "key-updated":
      refresh(settings.refreshSettings());
      break;
    case "account-updated":
      settings.applyGoogleSubscription(event);
      agents.accountUpdated(event);
      if (!isSigningIn(state.getSnapshot())) notices.clearText(translate("notice.signInBrowser"));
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
      notices.setNotice(queueErrorText(event.message, translate), true);
      break;
    case "usage-problem":
      notices.setNotice(translate("usage.recordProblem"));
      break;
    default:
      hearCloud(event, options);
  }
}
