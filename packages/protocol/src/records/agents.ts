import * as z from "zod/mini";
import { chatAgentSchema } from "./choices.ts";
import { record } from "./record.ts";

/** An agent on this computer, and whether it can work. */
export const agentStatusSchema = record({
  id: chatAgentSchema,
  ready: z.boolean(),
  /** Ready, or can be made so. */
  available: z.boolean(),
  /** A download makes it ready. */
  canPrepare: z.boolean(),
  installed: z.boolean(),
  installedSource: z.optional(z.nullable(z.enum(["bundled", "local", "private"]))),
  downloadBytes: z.optional(z.number()),
  version: z.optional(z.nullable(z.string())),
  detail: z.optional(z.string()),
  subscriptionModels: z.optional(z.array(z.string())),
  signedIn: z.optional(z.boolean()),
  billing: z.optional(z.string()),
  permissions: z.optional(z.string()),
  steering: z.optional(z.boolean()),
});
export type AgentStatus = z.infer<typeof agentStatusSchema>;

/** A model as its agent names it; some agents give `model` in place of `id`. */
export const agentModelSchema = record({
  id: z.optional(z.string()),
  model: z.optional(z.string()),
  displayName: z.optional(z.string()),
  defaultReasoningEffort: z.optional(z.string()),
  supportedReasoningEfforts: z.optional(z.array(record({ reasoningEffort: z.string() }))),
});
export type AgentModel = z.infer<typeof agentModelSchema>;

/** Whether our own engine is there and works. */
export const runtimeSetupSchema = record({
  phase: z.enum(["checking", "ready", "failed"]),
  engine: z.enum(["zundra-acp", "zundra-sdk", "zundra-cli"]),
  source: z.optional(z.enum(["local", "bundled", "private"])),
  version: z.optional(z.string()),
  error: z.optional(z.string()),
});
export type RuntimeSetup = z.infer<typeof runtimeSetupSchema>;

/** An outside agent app that can work through our local gateways. */
export const surfaceStatusSchema = record({
  id: z.string(),
  name: z.string(),
  installed: z.boolean(),
  version: z.nullable(z.string()),
  hostVersion: z.optional(z.nullable(z.string())),
  hostBuild: z.optional(z.nullable(z.string())),
  /** "unknown": something other than this session set it up. */
  state: z.enum(["active", "inactive", "unknown"]),
  detail: z.nullable(z.string()),
  compatibility: z.optional(z.unknown()),
});
export type SurfaceStatus = z.infer<typeof surfaceStatusSchema>;
