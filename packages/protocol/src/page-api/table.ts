import * as z from "zod/mini";
import { account, identity, key } from "./groups/account.ts";
import { agents, gateway, runtime, surfaces, usage } from "./groups/agents.ts";
import { app, dailyVignette } from "./groups/app.ts";
import { browser } from "./groups/browser.ts";
import { chats } from "./groups/chats.ts";
import { computer } from "./groups/computer.ts";
import { agentTasks, chatDirectories, codeSearch, goals } from "./groups/conversation-tools.ts";
import { deviceHistory, localBridge } from "./groups/device-bridge.ts";
import { drafts } from "./groups/drafts.ts";
import { extensions } from "./groups/extensions.ts";
import { googleAccount } from "./groups/google-account.ts";
import { messageQueue } from "./groups/message-queue.ts";
import { git, projectPreviews, projects } from "./groups/projects.ts";
import { schedules } from "./groups/schedules.ts";
import { search } from "./groups/search.ts";
import { notifications, settings } from "./groups/settings.ts";
import { chatExport, shares } from "./groups/sharing.ts";
import { agentApps, agentUpdates, appUpdates, uiUpdates, updates } from "./groups/updates.ts";
import { workspaceCloud } from "./groups/workspace-cloud.ts";
import { event, local } from "./members.ts";

/**
 * All that pages can ask of the main process, and hear from it: the object `zundra`, group by
 * group.
 *
 * A row tells how a member travels, what it takes and gives, and who may call it. The page's
 * object, its types, the guard and the checks of arguments all come from here.
 */
export const groups = {
  deviceHistory,
  localBridge,
  workspaceCloud,
  codeSearch,
  chatDirectories,
  agentTasks,
  goals,
  schedules,
  googleAccount,
  uiUpdates,
  appUpdates,
  chatExport,
  shares,
  drafts,
  search,
  runtime,
  identity,
  projects,
  projectPreviews,
  chats,
  git,
  extensions,
  browser,
  computer,
  app,
  dailyVignette,
  account,
  agents,
  settings,
  notifications,
  key,
  gateway,
  agentUpdates,
  agentApps,
  usage,
  messageQueue,
  updates,
  surfaces,
};

/** The members outside the groups. */
export const common = {
  /** The version of this object. */
  bridgeApiVersion: local<1>(),
  /** A failure of the program itself that the user must see. */
  onLifecycleError: event("lifecycle:error", z.string()),
};
