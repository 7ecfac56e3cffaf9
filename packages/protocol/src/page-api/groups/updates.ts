import * as z from "zod/mini";
import {
  agentAppPlanSchema,
  agentAppProgressSchema,
  agentAppResultSchema,
  agentAppStateSchema,
  agentUpdateInfoSchema,
  agentUpdateOperationSchema,
  agentUpdatePlanSchema,
  appUpdateStatusSchema,
  uiUpdateStatusSchema,
} from "../../records/updates.ts";
import { id, nothing } from "../arguments.ts";
import { call, event, post } from "../members.ts";

/** Newer pages for this program. */
export const uiUpdates = {
  status: call("zundra:ui-status", [], uiUpdateStatusSchema),
  check: call("zundra:ui-check", [], uiUpdateStatusSchema),
  /** Opens every window on the newer pages; false when none are ready. */
  activate: call("zundra:ui-activate", [], z.boolean()),
  /** Tells whether the page is busy, so that an update waits. */
  activity: post("zundra:ui-activity", [{ busy: z.boolean() }]),
  onChange: event("zundra:ui-update", uiUpdateStatusSchema),
};

/** Newer versions of the program. */
export const appUpdates = {
  status: call("app-updates:status", [], appUpdateStatusSchema),
  check: call("app-updates:check", [], appUpdateStatusSchema),
  install: call("app-updates:install", [], nothing),
  onChange: event("app-updates:changed", appUpdateStatusSchema),
};

const target = { target: id };

/** Newer versions of the agent tools and apps on this computer. */
export const agentUpdates = {
  list: call("agent-updates:list", [], z.array(agentUpdateInfoSchema)),
  check: call("agent-updates:check", [target], agentUpdateInfoSchema),
  /** What an update would do, for the user to agree. */
  plan: call("agent-updates:plan", [target], agentUpdatePlanSchema),
  execute: call("agent-updates:execute", [{ planId: id }], agentUpdateOperationSchema),
  /** Without an id: all of this run. */
  status: call(
    "agent-updates:status",
    [{ operationId: z.nullish(id) }],
    z.nullable(z.union([agentUpdateOperationSchema, z.array(agentUpdateOperationSchema)])),
  ),
  cancel: call("agent-updates:cancel", [{ operationId: id }], nothing),
  onProgress: event("agent-updates:progress", agentUpdateOperationSchema),
};

/** The agents' own desktop apps. */
export const agentApps = {
  list: call("agent-apps:list", [], z.array(agentAppStateSchema)),
  /** What opening or restarting would do, for the user to agree. */
  plan: call("agent-apps:plan", [target, { action: id }], agentAppPlanSchema),
  execute: call("agent-apps:execute", [{ planId: id }], agentAppResultSchema),
  onProgress: event("agent-apps:progress", agentAppProgressSchema),
};

export const updates = {
  /** Asks whether what the local gateways imitate has newer releases. */
  check: call("updates:check", [], z.record(z.string(), z.unknown())),
};
