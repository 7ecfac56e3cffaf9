import * as z from "zod/mini";
import { record, time } from "./record.ts";

/** Whether newer pages wait to be shown. */
export const uiUpdateStatusSchema = record({
  /** The version that is ready to be shown. */
  prepared: z.nullable(z.string()),
  /** Something is at work, and the update waits. */
  blocked: z.boolean(),
  /** Such updates are set up at all. */
  available: z.boolean(),
  error: z.optional(z.nullable(z.enum(["verification", "rollback"]))),
});
export type UiUpdateStatus = z.infer<typeof uiUpdateStatusSchema>;

export const appUpdateStatusSchema = record({
  phase: z.enum(["unavailable", "idle", "checking", "downloading", "ready", "failed"]),
  blocked: z.boolean(),
  message: z.optional(z.string()),
});
export type AppUpdateStatus = z.infer<typeof appUpdateStatusSchema>;

const agentUpdateFields = {
  /** Such as "codex-cli". */
  id: z.string(),
  name: z.string(),
  /** Null when it could not be found out; so with the others. */
  installed: z.nullable(z.boolean()),
  version: z.nullable(z.string()),
  latest: z.nullable(z.string()),
  installSource: z.string(),
  sourceLabel: z.string(),
  updateAvailable: z.nullable(z.boolean()),
  action: z.enum(["update", "official-page", "app-release"]),
  actionLabel: z.string(),
  canUpdate: z.boolean(),
  message: z.string(),
  officialUrl: z.string(),
  checkedAt: time,
};

/** An outside agent tool or app, and whether there is a newer one. */
export const agentUpdateInfoSchema = record(agentUpdateFields);
export type AgentUpdateInfo = z.infer<typeof agentUpdateInfoSchema>;

/** What an update would do; it can be carried out until it expires. */
export const agentUpdatePlanSchema = record({
  ...agentUpdateFields,
  planId: z.string(),
  expiresAt: time,
  steps: z.array(z.string()),
  notices: z.array(z.string()),
  /** Whether the program works with the new version; absent while nobody knows which one comes. */
  isSupported: z.optional(z.boolean()),
  /** What chats will then need on this computer in place of the tool. */
  downloadBytes: z.optional(z.number()),
});
export type AgentUpdatePlan = z.infer<typeof agentUpdatePlanSchema>;

/** Why an update didn't come about. */
const updateProblemSchema = z.enum([
  "permission",
  "managed",
  "certificate",
  "network",
  "disk",
  "changed",
  "busy",
  "general",
]);
export type UpdateProblem = z.infer<typeof updateProblemSchema>;

export const agentUpdateOperationSchema = record({
  operationId: z.string(),
  target: z.string(),
  name: z.string(),
  state: z.enum([
    "checking",
    "updating",
    "verifying",
    "updated",
    "up-to-date",
    "opened",
    "failed",
    "cancelled",
    "blocked",
    "needs-attention",
  ]),
  message: z.string(),
  problem: z.optional(updateProblemSchema),
  startedAt: time,
  updatedAt: time,
  fromVersion: z.nullable(z.string()),
  toVersion: z.nullable(z.string()),
  compatibility: z.enum(["not-checked", "verified", "verification-needed"]),
  complete: z.boolean(),
});
export type AgentUpdateOperation = z.infer<typeof agentUpdateOperationSchema>;

/** An outside desktop app of an agent; null where app controls are missing. */
export const agentAppStateSchema = record({
  target: z.string(),
  name: z.string(),
  available: z.boolean(),
  installed: z.nullable(z.boolean()),
  running: z.nullable(z.boolean()),
  instanceCount: z.nullable(z.number()),
  version: z.nullable(z.string()),
  build: z.nullable(z.string()),
  message: z.string(),
});
export type AgentAppState = z.infer<typeof agentAppStateSchema>;

export const agentAppPlanSchema = record({
  id: z.string(),
  target: z.string(),
  name: z.string(),
  action: z.enum(["open", "restart"]),
  canExecute: z.boolean(),
  state: agentAppStateSchema,
  blockers: z.array(record({ code: z.string(), message: z.string() })),
  expiresAt: time,
  title: z.string(),
  description: z.string(),
});
export type AgentAppPlan = z.infer<typeof agentAppPlanSchema>;

export const agentAppResultSchema = record({
  target: z.string(),
  name: z.string(),
  status: z.enum([
    "opened",
    "restarted",
    "already-open",
    "not-closed",
    "changed",
    "blocked",
    "cancelled",
    "unavailable",
  ]),
  message: z.string(),
  state: agentAppStateSchema,
});
export type AgentAppResult = z.infer<typeof agentAppResultSchema>;

export const agentAppProgressSchema = record({
  target: z.string(),
  stage: z.enum(["checking", "requesting-close", "waiting-for-close", "opening", "complete"]),
  message: z.string(),
});
export type AgentAppProgress = z.infer<typeof agentAppProgressSchema>;
