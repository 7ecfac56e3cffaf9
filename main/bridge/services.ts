import type {
  BridgeDesktopTurnStart,
  BridgeNativeAgents,
  BridgeRequest,
  BridgeSubscriptionTurnStart,
} from "@zundra/protocol/bridge";
import type { MadeFile } from "../cloud/workspace-tools.ts";
import type { TurnItem } from "@zundra/protocol/records/turn";

/** Serves one family of requests. */
export type RequestService = (request: BridgeRequest, signal: AbortSignal) => Promise<unknown>;

/** Takes what the user adds to a running turn. */
export type Steer = (text: string) => Promise<unknown>;

export interface TurnCallbacks {
  /** With nothing, the turn takes no more. */
  control: (steer: Steer | undefined) => void;
  item: (item: TurnItem) => void;
}

/** Works on turns that belong to the cloud, with this device's agents. */
export interface LocalTurns {
  readonly busy: boolean;
  run(
    start: BridgeDesktopTurnStart,
    folder: string,
    callbacks: TurnCallbacks,
    signal: AbortSignal,
  ): Promise<{ text?: string }>;
  control(chatId: string, turnId: string, action: string, payload: unknown): Promise<unknown>;
  /** A message for the chat has come; the turn takes it at its next pause. */
  notice(chatId: string, turnId: string): void;
  /** Note what requests change in a folder, so that it can be taken back with the turn. */
  readonly fileChange: (change: FolderChange & { path: string }) => Promise<ChangeMade>;
  readonly command: (change: FolderChange) => Promise<ChangeMade>;
}

/** Something is about to change in a chat's folder. */
export interface FolderChange {
  chatId: string;
  turnId: string | undefined;
  root: string;
}

/** To be called once the change is made. */
export type ChangeMade = () => Promise<void>;

/** Works on turns that this device's Google subscription pays for. */
export interface SubscriptionTurns {
  /** The account's address; nothing without one. */
  email(): Promise<string | undefined>;
  run(
    start: BridgeSubscriptionTurnStart,
    folder: string | undefined,
    callbacks: SubscriptionCallbacks,
    signal: AbortSignal,
  ): Promise<{ text?: string }>;
  /** A message for the chat has come; the turn takes it at its next pause. */
  notice(chatId: string, turnId: string): void;
}

export interface SubscriptionCallbacks extends TurnCallbacks {
  delta: (text: string) => void;
  thought: (text: string) => void;
  artifact: (file: MadeFile) => void;
  /** Asks the user, wherever they are. */
  confirm: (toolName: string, input: unknown) => Promise<boolean>;
}

/**
 * All that reaches further than the files of mounted folders. It is offered only once the user has agreed on this
 * computer; what is missing isn't there.
 */
export interface BridgeServices {
  deviceHost?: RequestService | undefined;
  browser?: RequestService | undefined;
  computer?: RequestService | undefined;
  googleWorkspace?: RequestService | undefined;
  localTurns?: LocalTurns | undefined;
  /** Whether our own engine can work on such turns. */
  hasEngine?: (() => Promise<boolean>) | undefined;
  subscription?: SubscriptionTurns | undefined;
  nativeAgents?: (() => Promise<BridgeNativeAgents>) | undefined;
}
