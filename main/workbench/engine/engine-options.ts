import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import type { PermissionRules } from "@zundra/protocol/records/extensions";
import type { Clock } from "@zundra/system/clock";
import type { EngineHost } from "./host.ts";
import type { ProcessProbe } from "./processes/probe.ts";
import type { HookEvent } from "./home/records.ts";
import type { RequestAdditions } from "./relay/relayed-call.ts";
import type { Inference } from "./session/inference.ts";

/** A runtime that only helps another one: it has few tools, and asks nobody. */
export interface HelperMode {
  nativeTools: readonly string[];
  /** By tool server; "*" is all of its tools. */
  mcpTools?: Readonly<Record<string, readonly string[]>>;
  subagents?: readonly string[];
  /** What the engine doesn't offer is replaced by what comes near it. */
  takesNearestModel?: boolean;
  /** May change the arguments of a call. */
  onPreToolUse?: (event: HookEvent) => unknown;
  onPostToolUse?: (event: HookEvent) => unknown;
}

/** The user's own accounts with Google, on which the engine can work too. */
export interface EngineGoogleAccount {
  /** Lets the engine of this home use the account until the function that comes back is called. */
  prepareSession: (
    home: string,
    accountId: string,
    version: string,
  ) => Promise<(() => unknown) | undefined>;
  noteVerifiedActivity: (accountId: string) => void;
}

/** Whether the user's AI plan with Google pays for a chat. */
export interface EngineSubscription {
  /** It goes before a key and credits. */
  readonly isPreferred: boolean;
  paidBy: (chat: ChatRecord) => GoogleBilling | undefined;
  /** The account that does for a turn which begins now; nothing where a key pays. */
  accountForTurn: () => Promise<string | undefined>;
  /** Under which the chat's record keeps its conversation on that account. */
  sessionKey: (accountId: string) => string;
}

export interface EngineCapabilities {
  googleSearch: boolean;
  urlContext: boolean;
  imageGeneration: boolean;
  imageProvider?: unknown;
}

export interface EngineRuntimeOptions {
  /** Below it each chat has private homes. An absolute path. */
  home: string;
  resolve: EngineHost["resolve"];
  /** Tells which process is behind a port; absent on a system that can't. */
  probe?: ProcessProbe | undefined;
  startInference: (additions: RequestAdditions) => Promise<Inference>;
  getCapabilities: () => EngineCapabilities;
  /** What the user allows, forbids and wants to be asked. Read for each turn. */
  getPermissionRules?: (() => PermissionRules) | undefined;
  /** Network and proxy variables of every child. */
  engineEnv?: (() => Promise<Record<string, string>>) | undefined;
  hasMediaKey?: (() => boolean) | undefined;
  googleAccount?: EngineGoogleAccount | undefined;
  subscription?: EngineSubscription | undefined;
  /** Writes what the user has set up for agents into a private home. */
  prepareCustomizations?: ((home: string) => Promise<void>) | undefined;
  /** Whether the user still has an agent of that name which can lead a chat. */
  hasMainAgent?: ((name: string) => boolean) | undefined;
  helper?: HelperMode | undefined;
  clock?: Clock | undefined;
}
