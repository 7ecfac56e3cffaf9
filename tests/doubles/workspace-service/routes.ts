import { billingRoutes } from "./accounts/billing.ts";
import { draftRoutes } from "./accounts/drafts.ts";
import { extensionRoutes } from "./accounts/extensions.ts";
import { projectRoutes } from "./accounts/projects.ts";
import { subscriptionRoutes } from "./accounts/subscription.ts";
import { workspaceRoutes } from "./accounts/workspace-routes.ts";
import { assistantRoutes } from "./assistants/assistant-routes.ts";
import { contactRoutes } from "./assistants/contact-routes.ts";
import { provisioningRoutes } from "./bridge/workspaces.ts";
import { chatRoutes } from "./chats/chat-routes.ts";
import { folderRoutes } from "./chats/folder-routes.ts";
import { goalRoutes } from "./chats/goals.ts";
import { handoverRoutes } from "./chats/handovers.ts";
import { helperRoutes } from "./chats/helper-routes.ts";
import { historyRoute } from "./chats/import-history.ts";
import { queueRoutes } from "./chats/queues.ts";
import { scheduleRoutes } from "./chats/schedules.ts";
import { wakeRoutes } from "./chats/wake-queue.ts";
import { artifactRoutes } from "./files/artifacts.ts";
import { attachmentRoutes } from "./files/attachments.ts";
import { modelRoutes } from "./internal/model-calls.ts";
import { workspaceToolRoutes } from "./internal/workspace-tools.ts";
import { manifestRoutes } from "./manifests/manifests.ts";
import { shareRoutes } from "./shares/share-routes.ts";
import type { Route } from "./transport/route.ts";

/** Everything that the service answers. What stands in none of these tables, nobody may ask. */
export const routes: readonly Route[] = [
  ...workspaceRoutes,
  ...projectRoutes,
  ...draftRoutes,
  ...extensionRoutes,
  ...subscriptionRoutes,
  ...billingRoutes,
  ...chatRoutes,
  ...queueRoutes,
  ...wakeRoutes,
  ...goalRoutes,
  ...scheduleRoutes,
  ...handoverRoutes,
  ...folderRoutes,
  ...helperRoutes,
  historyRoute,
  ...attachmentRoutes,
  ...artifactRoutes,
  ...provisioningRoutes,
  ...manifestRoutes,
  ...shareRoutes,
  ...contactRoutes,
  ...assistantRoutes,
  ...modelRoutes,
  ...workspaceToolRoutes,
];
