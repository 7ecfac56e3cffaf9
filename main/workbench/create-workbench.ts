import { agentFamily } from "./families/agents.ts";
import { chatFamily } from "./families/chats.ts";
import { extensionFamily } from "./families/extensions.ts";
import { bringTogether } from "./families/family.ts";
import { fileFamily } from "./families/files.ts";
import { goalFamily } from "./families/goals.ts";
import { googleFamily } from "./families/google.ts";
import { groundFamily } from "./families/ground.ts";
import { peerFamily } from "./families/peers.ts";
import { permissionFamily } from "./families/permissions.ts";
import { previewFamily } from "./families/previews.ts";
import { projectFamily } from "./families/projects.ts";
import { queueFamily } from "./families/queue.ts";
import { scheduleFamily } from "./families/schedules.ts";
import { tidyingFamily } from "./families/tidying.ts";
import { toolFamily } from "./families/tools.ts";
import { turnFamily } from "./families/turns.ts";
import { usageFamily } from "./families/usage.ts";
import type { Families, Workbench } from "./workbench.ts";
import type { WorkbenchOptions } from "./workbench-options.ts";

export const createWorkbench = (options: WorkbenchOptions): Workbench =>
  bringTogether([
    groundFamily(options),
    usageFamily,
    chatFamily,
    turnFamily,
    agentFamily,
    toolFamily,
    extensionFamily,
    googleFamily,
    permissionFamily,
    fileFamily,
    projectFamily,
    previewFamily,
    // In this order they hear that a turn has ended: each may send the next message.
    scheduleFamily,
    queueFamily,
    goalFamily,
    peerFamily,
    tidyingFamily,
  ]) satisfies Families;
