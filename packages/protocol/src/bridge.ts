import * as z from "zod/mini";
import {
  agentIdSchema,
  billingSourceSchema,
  recordIdSchema,
  safeIntegerSchema,
} from "./schemas.ts";
import type { SyncPolicy } from "./records/device-bridge.ts";

const id = recordIdSchema;
const text = z.string();
const maybe = z.optional;
const record = z.record(z.string(), z.unknown());

/** What the workspace service wants of this device for a chat. */
export const bridgeRequest = z.looseObject({
  type: z.literal("bridge.request"),
  requestId: id,
  /** A mounted folder, or the channel of the whole device. */
  workspaceId: id,
  leaseId: id,
  chatId: id,
  turnId: maybe(id),
  /** By the service's clock. Later nobody waits for the answer. */
  deadlineMs: safeIntegerSchema,
  method: text.check(z.regex(/^bridge\.[a-z][a-z.-]{0,60}$/)),
  params: record,
  /** How the chat's agent may work. */
  permission: maybe(text),
  /** The user has agreed, wherever they are. */
  cloudApproved: maybe(z.boolean()),
});
export type BridgeRequest = z.infer<typeof bridgeRequest>;

export const bridgeApprovalResponse = z.looseObject({
  type: z.literal("bridge.approval.response"),
  leaseId: id,
  approvalId: id,
  approved: z.boolean(),
});

export const bridgeRevisionNotice = z.looseObject({
  type: z.literal("bridge.revision"),
  workspaceId: id,
});

export const bridgePeerNotice = z.looseObject({
  type: z.literal("bridge.peer.notice"),
  leaseId: id,
  requestId: id,
  chatId: id,
  turnId: id,
});

const turn = {
  requestId: id,
  leaseId: id,
  chatId: id,
  turnId: id,
  deadlineMs: safeIntegerSchema,
  workspaceId: id,
  execution: maybe(text),
};
/** An address of the service, and what opens it while the turn runs. */
const grant = z.looseObject({ url: text, token: text });

/** A turn that this device's Google subscription pays for. Its runner reads the rest. */
export const bridgeSubscriptionTurnStart = z.looseObject({
  type: z.literal("bridge.subscription.turn"),
  ...turn,
  prompt: text,
  model: text,
  workspaceTools: maybe(grant),
});
export type BridgeSubscriptionTurnStart = z.infer<typeof bridgeSubscriptionTurnStart>;

/** A turn of a cloud chat that an agent on this device works on. Its runner reads the rest. */
export const bridgeDesktopTurnStart = z.looseObject({
  type: z.literal("bridge.turn.start"),
  ...turn,
  deviceWorkspaceId: maybe(id),
  billingSource: billingSourceSchema,
  selection: z.looseObject({ agent: agentIdSchema }),
  workspaceTools: maybe(grant),
  proxy: maybe(grant),
  localAttachments: maybe(z.array(record)),
  prompt: text,
});
export type BridgeDesktopTurnStart = z.infer<typeof bridgeDesktopTurnStart>;

const model = z.object({
  id: text,
  displayName: text.check(z.maxLength(200)),
  defaultReasoningEffort: maybe(text),
  supportedReasoningEfforts: maybe(z.array(z.object({ reasoningEffort: text }))),
});

/** The agents of this device that the user has signed in to, and what they can run. */
export const bridgeNativeAgents = z.array(
  z.object({
    agent: z.enum(["codex", "claude"]),
    signedIn: z.boolean(),
    ready: z.boolean(),
    billing: z.enum(["codex-account", "claude-account", "anthropic-api"]),
    /** Gemini models that the Google subscription pays for there. */
    subscriptionModels: maybe(z.array(text)),
    models: z.array(model).check(z.maxLength(128)),
  }),
);
export type BridgeNativeAgents = z.infer<typeof bridgeNativeAgents>;

/** Why a request wasn't served, in the words of the service. */
export const bridgeErrorCodes = [
  /** Outside what the user has allowed. */
  "scope",
  "expired",
  /** Things are no longer as the request expects them. */
  "conflict",
  "unavailable",
  /** The user said no. */
  "denied",
  /** No such folder is open here, or it isn't offered. */
  "offline",
  "failed",
] as const;
export type BridgeErrorCode = (typeof bridgeErrorCodes)[number];

/** How a mounted folder is told to the service. */
export interface BridgeMount {
  workspaceId: string;
  syncPolicy: SyncPolicy;
  cwd: string;
  projectId?: string;
  repoFingerprint?: string;
  remoteUrl?: string;
  branch?: string | null;
  headCommit?: string | null;
  dirtyCount?: number | null;
}
