import * as z from "zod/mini";
import {
  agentModelSchema,
  agentStatusSchema,
  runtimeSetupSchema,
  surfaceStatusSchema,
} from "../../records/agents.ts";
import { chatAgentSchema } from "../../records/choices.ts";
import { record } from "../../records/record.ts";
import {
  usageCoverageSchema,
  type UsageSummaryOptions,
  usageSummarySchema,
} from "../../records/usage.ts";
import { flag, id, input, nothing } from "../arguments.ts";
import { call, event } from "../members.ts";

const open = { open: true } as const;

/** Our own engine. */
export const runtime = {
  status: call("runtime:status", [], runtimeSetupSchema, open),
  /** Checks again. */
  retry: call("runtime:retry", [], runtimeSetupSchema, open),
  onChange: event("runtime:changed", runtimeSetupSchema),
};

const agent = { agent: z.enum(chatAgentSchema.options, "Unsupported agent.") };

/** The agents on this computer. */
export const agents = {
  status: call("agents:status", [], z.array(agentStatusSchema)),
  models: call("agents:models", [agent], z.array(agentModelSchema)),
  /** Downloads what the agent needs. */
  prepare: call(
    "agents:prepare",
    [agent],
    record({ ready: z.literal(true), version: z.nullable(z.string()) }),
    { tracked: true },
  ),
  cancelPreparation: call("agents:cancel-preparation", [agent], nothing),
};

const running = record({ running: z.boolean(), port: z.number() });

/** The local gateways through which outside agent apps reach Gemini. */
export const gateway = {
  status: call(
    "gateway:status",
    [],
    record({ running: z.boolean(), port: z.number(), claudePort: z.number() }),
  ),
  start: call("gateway:start", [], running),
  stop: call("gateway:stop", [], running),
};

const surfaceId = { surfaceId: id };

/** Outside agent apps that can be pointed at the local gateways. */
export const surfaces = {
  status: call("surfaces:status", [], z.array(surfaceStatusSchema)),
  apply: call("surface:apply", [surfaceId], z.unknown()),
  restore: call("surface:restore", [surfaceId], z.literal(true)),
};

/** What was used of all agents and models. */
export const usage = {
  summary: call(
    "usage:summary",
    [{ options: z._default(input<UsageSummaryOptions>(), {}) }],
    usageSummarySchema,
  ),
  /** Reads what outside agent tools keep on this computer. */
  import: call(
    "usage:import",
    [{ options: z.object({ enabled: flag, agents: z.nullish(z.array(id)) }) }],
    z.array(usageCoverageSchema),
  ),
};
