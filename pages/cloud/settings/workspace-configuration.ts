import { EntitlementSummary } from "@zundra/protocol/entitlements";
import { orElse } from "@zundra/protocol/page-api/arguments";
import { projectRecordSchema } from "@zundra/protocol/records/projects";
import { record } from "@zundra/protocol/records/record";
import { billingSourceSchema } from "@zundra/protocol/schemas";
import { isRecord } from "@zundra/protocol/values";
import * as z from "zod/mini";
import type { AccountDevice } from "../../workspace/store/workspace-api.ts";

const text = z.optional(z.nullable(z.string()));
const flag = z.optional(z.boolean());

const deviceSchema = record({
  deviceId: z.string(),
  online: flag,
  deviceName: text,
  machineKey: text,
  clientKind: text,
  aliasDeviceIds: z.optional(z.array(z.string())),
});
export type CloudDevice = z.infer<typeof deviceSchema>;

const agentSchema = record({ id: z.string(), signedIn: flag, available: flag, ready: flag });

const settingsSchema = record({
  preferences: z.record(z.string(), z.unknown()),
  models: z.array(record({ id: z.string() })),
  agents: z.optional(z.array(agentSchema)),
  googleSubscription: z.optional(record({ connected: flag, online: flag })),
  billingSource: z.optional(z.nullable(billingSourceSchema)),
  entitlements: z.optional(EntitlementSummary),
  codexInferenceAvailable: flag,
  codexLoginAvailable: flag,
});
export type CloudSettings = z.infer<typeof settingsSchema>;

const isOne = orElse(z.optional(z.literal(1)), undefined);

const configurationSchema = z.object({
  /** What the service does itself; without it, pages keep queues and drafts as they did before. */
  features: orElse(z.optional(z.object({ queuedTurns: isOne, draftPatch: isOne })), undefined),
  settings: settingsSchema,
  projects: z.array(projectRecordSchema),
  devices: orElse(z.optional(z.array(deviceSchema)), undefined),
  key: z.object({ hasKey: z.boolean() }),
});

/** Settings, projects and devices of an account. */
export type WorkspaceConfiguration = z.infer<typeof configurationSchema>;

export function parseWorkspaceConfiguration(answer: unknown): WorkspaceConfiguration {
  const { success, data } = configurationSchema.safeParse(answer);
  if (!success) throw new Error("Invalid workspace configuration");
  return data;
}

/** The service says "null" for what it doesn't know of a device. */
export const devicesOf = ({ devices = [] }: WorkspaceConfiguration): AccountDevice[] =>
  devices.map(
    (device) =>
      Object.fromEntries(
        Object.entries(device).filter(([, value]) => value !== null),
      ) as unknown as AccountDevice,
  );

/** A record of the cache, which was checked before it was written. */
export const isConfiguration = (value: unknown): value is WorkspaceConfiguration =>
  isRecord(value) && isRecord(value.settings) && isRecord(value.key);
