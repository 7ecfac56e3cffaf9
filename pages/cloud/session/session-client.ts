import type { WorkspaceCache } from "../cache/workspace-cache.ts";
import type { Outbox } from "./outbox.ts";
import type { WorkspaceSessionChange } from "./session-changes.ts";
import type { SessionDocuments } from "./session-documents.ts";
import type { SessionIndex } from "./session-index.ts";
import type { SessionStream } from "./session-stream.ts";

/** How a page acts for one signed-in user. */
export interface SessionAccess {
  uid: string;
  online?: () => boolean | undefined;
  /** Where `online` and `offline` are heard; the page itself unless given. */
  events?: EventTarget;
  /** Through the main process, which adds the token. */
  nativeRequest?: (
    path: string,
    method: string,
    body: unknown,
    key: string | undefined,
  ) => Promise<{ status: number; data: unknown }>;
  /** Without a main process. */
  getIdToken?: () => Promise<string>;
}

/** A page's one connection to the workspace service, for one user. */
export declare class WorkspaceSessionClient {
  constructor(origin: string, access: SessionAccess, streamOrigin?: string);
  readonly uid: string;
  readonly cache: Promise<WorkspaceCache>;
  readonly documents: SessionDocuments;
  readonly stream: SessionStream;
  readonly index: SessionIndex;
  readonly outbox: Outbox;
  /** Aborted by `dispose`. */
  readonly signal: AbortSignal;
  get alive(): boolean;
  get isOnline(): boolean;

  start(): void;
  dispose(): void;
  /** Gives back what removes the listener. */
  onChange(listener: (change: WorkspaceSessionChange) => void): () => void;
  /** The answer as it came: whoever asks checks it. Nothing for 204. */
  request(path: string, method?: string, body?: unknown, key?: string): Promise<unknown>;
  /** Events arrive as they come only without a main process; the answer is the last record. */
  streamRequest(
    path: string,
    body: unknown,
    signal: AbortSignal,
    onEvent: (event: Record<string, unknown>) => void,
  ): Promise<unknown>;
  /** Lets the service make a chat's machine ready, because the user is about to write. */
  prewarm(chatId: string): void;
}
