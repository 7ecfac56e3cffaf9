import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import { StorageMode } from "@zundra/protocol/manifest";
import { ifKnown, orElse } from "@zundra/protocol/page-api/arguments";
import { projectRecordSchema } from "@zundra/protocol/records/projects";
import { record } from "@zundra/protocol/records/record";
import { billingSourceSchema } from "@zundra/protocol/schemas";
import { isRecord } from "@zundra/protocol/values";
import * as z from "zod/mini";
import type { AccountDevice } from "../../workspace/store/workspace-api.ts";
import { listOf } from "../read-answer.ts";

const text = ifKnown(z.nullable(z.string()));
const flag = ifKnown(z.boolean());

const deviceSchema = record({
  deviceId: z.string(),
  online: flag,
  deviceName: text,
  machineKey: text,
  clientKind: text,
  aliasDeviceIds: ifKnown(z.array(z.string())),
});
export type CloudDevice = z.infer<typeof deviceSchema>;

const agentSchema = record({ id: z.string(), signedIn: flag, available: flag, ready: flag });

/** A project of a kind that only a newer program knows is shown as one of those that are known. */
const projectSchema = z.extend(projectRecordSchema, {
  state: ifKnown(projectRecordSchema.shape.state),
  kind: ifKnown(projectRecordSchema.shape.kind),
  storageMode: z.optional(orElse(StorageMode, "local")),
  replicas: ifKnown(projectRecordSchema.shape.replicas),
});

/** Pages ask for each figure whether it is there. */
const entitlementsSchema = record({
  firebaseUid: z.string(),
}) as unknown as typeof EntitlementSummary;

const settingsSchema = record({
  preferences: z.record(z.string(), z.unknown()),
  models: listOf(record({ id: z.string() })),
  agents: ifKnown(listOf(agentSchema)),
  googleSubscription: ifKnown(record({ connected: flag, online: flag })),
  billingSource: z.optional(orElse(z.nullable(billingSourceSchema), null)),
  entitlements: ifKnown(entitlementsSchema),
  codexInferenceAvailable: flag,
  codexLoginAvailable: flag,
});
export type CloudSettings = z.infer<typeof settingsSchema>;

const isOne = ifKnown(z.literal(1));

const configurationSchema = z.object({
  /** What the service does itself; without it, pages keep queues and drafts as they did before. */
  features: ifKnown(z.object({ queuedTurns: isOne, draftPatch: isOne })),
  settings: settingsSchema,
  projects: listOf(projectSchema),
  devices: ifKnown(listOf(deviceSchema)),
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
