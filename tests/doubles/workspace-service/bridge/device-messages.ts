import { syncPolicySchema } from "@zundra/protocol/records/device-bridge";
import { billingSourceSchema, boundedText, recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import { deviceName, folderFields, machineKey, platform, workspaceId } from "./workspaces.ts";

const id = recordIdSchema;
const text = z.string();
const maybe = z.optional;

/** What a device may offer: always the first four, the others once its user has agreed. */
const capabilities = z
  .array(
    z.enum([
      "fs-bridge",
      "git",
      "local-preview",
      "attachment-transfer-v1",
      "exec",
      "project-task-preflight",
      "device-host-v1",
      "local-native-turn-v1",
      "turn-steering-v1",
      "peer-coordination-v1",
      "local-zundra-acp-v1",
      "browser-use",
      "computer-use",
      "google-workspace-v1",
      "google-subscription-acp",
      "cloud-workspace-subscription",
    ]),
  )
  .check(
    z.refine((list) => new Set(list).size === list.length, "A capability is named twice"),
    z.refine(
      (list) =>
        ["fs-bridge", "git", "local-preview", "attachment-transfer-v1"].every((name) =>
          (list as string[]).includes(name),
        ),
      "One of the capabilities that every device has is missing",
    ),
  );

const model = z.strictObject({
  id: text,
  displayName: text,
  defaultReasoningEffort: maybe(text),
  supportedReasoningEfforts: maybe(z.array(z.strictObject({ reasoningEffort: text }))),
});
const nativeAgents = z.array(
  z.strictObject({
    agent: z.enum(["codex", "claude"]),
    signedIn: z.boolean(),
    ready: z.boolean(),
    billing: billingSourceSchema,
    subscriptionModels: maybe(z.unknown()),
    models: z.array(model).check(z.maxLength(128)),
  }),
);
const mounts = z.array(
  z.strictObject({ workspaceId, syncPolicy: syncPolicySchema, cwd: text, ...folderFields }),
);

const lease = { deviceId: z.uuid(), leaseId: id };
const requested = {
  requestId: id,
  workspaceId,
  leaseId: id,
  chatId: id,
  turnId: maybe(id),
  deadlineMs: z.int(),
};
const event = {
  type: z.literal("bridge.subscription.event"),
  requestId: id,
  leaseId: id,
  turnId: id,
};
const someText = text.check(z.minLength(1));
const handover = { leaseId: id, notice: z.looseObject({ id, chatId: id, deviceId: z.uuid() }) };

export const registration = z.strictObject({
  type: z.literal("bridge.register"),
  deviceId: z.uuid(),
  machineKey,
  clientKind: z.literal("desktop"),
  ephemeral: maybe(z.literal(true)),
  workspaceId,
  bridgeApiVersion: z.literal(2),
  syncPolicy: syncPolicySchema,
  deviceName,
  platform,
  appVersion: maybe(boundedText(64)),
  osVersion: maybe(text),
  hardware: maybe(boundedText(96)),
  hardwareModel: maybe(text),
  capabilities,
  subscriptionEmail: maybe(text),
  nativeAgents: maybe(nativeAgents),
  mounts,
  signature: text,
});
export type Registration = z.infer<typeof registration>;

export const turnEvent = z.discriminatedUnion("kind", [
  z.strictObject({ ...event, kind: z.enum(["delta", "thought"]), text: someText }),
  z.strictObject({
    ...event,
    kind: z.literal("item"),
    item: z.looseObject({ id, type: someText }),
  }),
  z.strictObject({
    ...event,
    kind: z.literal("artifact"),
    artifact: z.strictObject({ relPath: text, mimeType: text, dataB64: text }),
  }),
  z.strictObject({
    ...event,
    kind: z.literal("done"),
    text: maybe(text),
    revision: z.nullable(id),
  }),
  z.strictObject({
    ...event,
    kind: z.literal("error"),
    code: text.check(z.regex(/^[a-z0-9_]{1,64}$/)),
  }),
]);
export type TurnEvent = z.infer<typeof turnEvent>;

/** Everything that a device says once it is registered. */
export const deviceMessage = z.union([
  registration,
  z.strictObject({ type: z.literal("bridge.heartbeat"), ...lease }),
  z.strictObject({
    type: z.literal("bridge.mounts"),
    ...lease,
    capabilities,
    subscriptionEmail: z.nullable(text),
    nativeAgents: maybe(nativeAgents),
    mounts,
  }),
  z.strictObject({
    type: z.literal("bridge.result"),
    ...requested,
    ok: z.literal(true),
    result: z.unknown(),
  }),
  z.strictObject({
    type: z.literal("bridge.result"),
    ...requested,
    ok: z.literal(false),
    error: text,
  }),
  turnEvent,
  z.strictObject({
    type: z.literal("bridge.approval.request"),
    approvalId: z.uuid(),
    leaseId: id,
    chatId: id,
    turnId: maybe(id),
    toolName: text.check(z.regex(/^(?!bridge\.)/)),
    input: z.unknown(),
  }),
  z.strictObject({ type: z.literal("bridge.browser.handover"), ...handover }),
  z.strictObject({ type: z.literal("bridge.computer.handover"), ...handover }),
]);
export type DeviceMessage = z.infer<typeof deviceMessage>;
