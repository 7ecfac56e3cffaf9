import type {
  GeneratedContent,
  Interaction,
  InteractionRequest,
  UploadInput,
} from "@zundra/gateway/interactions";
import type { ToolDefinition } from "@zundra/gateway/tools/catalog";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import type { ToolCallResult, ToolImagePart } from "@zundra/protocol/tool-results";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import type { PeerMail } from "../../contracts/peer-mail.ts";
import type { GatewayFunctions, GenerateImage } from "../gateway-functions.ts";
import type { TurnOwner } from "../turn-artifacts.ts";

type Fields = Record<string, unknown>;

export type Capabilities = Readonly<Record<string, unknown>>;

/** For whom tools are called, and what that turn may do. */
export interface ToolLeaseOwner extends TurnOwner {
  model?: string | undefined;
  effort?: string | undefined;
  /** The user's Google AI subscription must pay. */
  forceSubscription?: boolean | undefined;
  /** In place of the user's settings. */
  capabilities?: Capabilities | undefined;
  additionalTools?: readonly ToolDefinition[] | undefined;
  /** Reads files that don't lie on this computer. */
  readPath?: ((path: string, signal: AbortSignal) => Promise<{ bytes: Uint8Array }>) | undefined;
  /** Serves a turn that belongs to no chat here, in place of the service's own. */
  elsewhere?: Pick<ToolServiceOptions, "peers" | "delegatedCall"> | undefined;
  /** The real path of a file that the chat may read; fails for any other. */
  validateReference?: ((path: string) => string) | undefined;
}

export type UsageReport = (usage: unknown, model: string) => void;

export interface SubscriptionGuard {
  /** No other account may pay. */
  expectedAccountId?: string | undefined;
  /** Half an answer is none. */
  requireCompleted?: boolean | undefined;
}

/** Asks Google on the user's subscription. */
export interface SubscriptionClient {
  create: (
    request: InteractionRequest,
    signal: AbortSignal | undefined,
    onUsage?: UsageReport,
    guard?: SubscriptionGuard,
  ) => Promise<Interaction>;
  generateContent: (
    model: string,
    body: Fields,
    signal: AbortSignal | undefined,
    version: string | undefined,
    onUsage: UsageReport,
  ) => Promise<GeneratedContent>;
  withUploadedFiles: <Result>(
    files: readonly UploadInput[],
    signal: AbortSignal | undefined,
    consume: (addresses: string[]) => Promise<Result>,
  ) => Promise<Result>;
  generateImage: GenerateImage;
  abortAll: () => Promise<void>;
  stop: () => Promise<void>;
}

/** What a service of another room answers to a tool call. */
type ServiceCall<More extends unknown[] = []> = (
  owner: ToolLeaseOwner,
  name: string,
  args: Fields,
  signal: AbortSignal,
  ...more: More
) => Promise<Fields>;

/** A point in a picture of a window, both from 0 to 1000. */
export interface VisualTarget {
  x: number;
  y: number;
}

export type GroundVisualTarget = (
  pngBase64: string,
  description: string,
  signal: AbortSignal,
) => Promise<VisualTarget | undefined>;

/** Services that work in windows end what they do for a turn when it is over. */
export interface WindowService<More extends unknown[] = []> {
  tools: readonly ToolDefinition[];
  call: ServiceCall<More>;
  end: (owner: ToolLeaseOwner) => Promise<void>;
}

export interface ToolSchedules {
  tools: readonly ToolDefinition[];
  list: (chatId: string) => ScheduledTask[];
  create: (chatId: string, args: Fields, turnId: string) => ScheduledTask | Promise<ScheduledTask>;
  update: (
    chatId: string,
    taskId: string,
    args: Fields,
    turnId: string,
  ) => ScheduledTask | Promise<ScheduledTask>;
  setEnabled: (
    chatId: string,
    taskId: string,
    isEnabled: boolean,
  ) => ScheduledTask | Promise<ScheduledTask>;
  runNow: (chatId: string, taskId: string) => ScheduledTask | Promise<ScheduledTask>;
  delete: (chatId: string, taskId: string) => boolean | Promise<boolean>;
}

/**
 * Functions are asked at each use. What isn't there, is missing in the catalogue, too.
 */
export interface ToolServiceOptions {
  /** The program's own folder; what tools make lies below it. */
  root: string;
  /** How the tools ask Google and read the web. */
  gateway: GatewayFunctions;
  /** How agents start the program through which they reach the tools. */
  bridge: { command: string; args: string[] };
  getKey?: (() => string | null | undefined) | undefined;
  refreshKey?: (() => Promise<unknown> | undefined) | undefined;
  getApiBillingSource?: (() => GoogleBilling) | undefined;
  getGeminiBaseUrl?: (() => string | undefined) | undefined;
  getCapabilities?: (() => Capabilities) | undefined;
  subscriptionClient?: SubscriptionClient | undefined;
  isGoogleSubscriptionAvailable?: (() => boolean) | undefined;
  /** Looks whether the subscription can be used, before a turn without a key. */
  prepareSubscription?: (() => Promise<void>) | undefined;
  getGoogleAccessToken?:
    ((scopes: readonly string[]) => Promise<string | null | undefined>) | undefined;
  /** In place of Google's own services, for tests. */
  workspaceAddress?: string | undefined;
  additionalTools?: readonly ToolDefinition[] | undefined;
  peers?:
    | {
        call: ServiceCall;
        /** What other chats wrote to this one since. */
        take: (owner: ToolLeaseOwner) => PeerMail | Promise<PeerMail>;
      }
    | undefined;
  browser?: WindowService | undefined;
  computer?: WindowService<[GroundVisualTarget | undefined]> | undefined;
  schedules?: ToolSchedules | undefined;
  /** Another party that may serve a call; nothing when it doesn't. */
  delegatedCall?:
    | ((
        owner: ToolLeaseOwner,
        name: string,
        args: Fields,
        requestId: string,
        signal: AbortSignal,
        progress: (news: string | Fields) => void,
      ) => Promise<ToolCallResult | undefined>)
    | undefined;
  /** Whether agents get generated pictures at once, too. */
  inlineImages?: boolean | undefined;
  /** Hands pictures to an agent in another way than with the answer; tells whether it did. */
  onReadImages?:
    | ((
        owner: ToolLeaseOwner,
        paths: readonly string[],
        images: readonly (Omit<ToolImagePart, "type"> & { label: string })[],
      ) => boolean | Promise<boolean>)
    | undefined;
}
