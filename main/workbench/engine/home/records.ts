import type { PermissionRules } from "@zundra/protocol/records/extensions";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";

/** What a private home belongs to. */
export interface HomePlace {
  version: string;
  chatId: string;
  /** The working folder's real path. */
  cwd: string;
  googleAccountId?: string | undefined;
}

export type SettingsTurn = Pick<
  RuntimeTurnInput,
  "permission" | "executionMode" | "readOnly" | "googleAccountId" | "permissionRules"
>;

export interface SearchCapabilities {
  googleSearch: boolean;
  urlContext: boolean;
}

/** The rules that the engine's own settings have now, the user's and the program's together. */
export type EnginePermissions = PermissionRules;

/** A file that the engine reads from its home, where nobody changes it. */
export interface NativeMedia {
  mimeType: string;
  displayName: string;
  path: string;
  uri: string;
  sha256: string;
}

/** A file that stands in the prompt as `token`, until the model is asked. */
export interface MediaResource {
  token: string;
  path: string;
  mimeType: string;
  sha256: string;
}

export interface MediaRegistry {
  resources: MediaResource[];
  nativeAssets: NativeMedia[];
}

export type HookName = "PreInvocation" | "PostInvocation" | "PreToolUse" | "PostToolUse" | "Stop";

/** What the engine tells at a fixed point of its work. Only the first two members are checked. */
export interface HookEvent {
  event: HookName;
  conversationId: string;
  callId?: string;
  stepIdx?: unknown;
  tool?: unknown;
  arguments?: unknown;
  result?: unknown;
  failed?: boolean;
  fullyIdle?: unknown;
  executionNum?: unknown;
  terminationReason?: unknown;
  transcriptPath?: unknown;
  initialNumSteps?: unknown;
  model?: unknown;
  workspacePaths?: unknown;
}

export interface HookDecision {
  /** Before a tool is called. */
  decision?: "allow" | "deny" | "auto_approve";
  reason?: string;
  overwrite?: Record<string, unknown>;
  permissionOverrides?: string[];
  /** Before the model is asked. */
  injectSteps?: unknown[];
  terminationBehavior?: "terminate";
}

/** The signal fires when the engine no longer waits for the decision. */
export type OnHook = (
  event: HookEvent,
  signal: AbortSignal,
) => HookDecision | undefined | Promise<HookDecision | undefined>;

/** By the copy's folder: where the skill was copied from. */
export type SkillSources = Readonly<Record<string, { source: string; hash?: string }>>;

/** A tool server that passed all checks. */
export type EngineToolServer =
  | { url: string; headers?: Record<string, string> }
  | { command: string; args: string[]; env: Record<string, string> };
