import type {
  ServerMessage,
  SessionConfig,
  SessionDocument,
  SessionEvent,
  SessionPatch,
  SessionSummary,
  TurnSubmission,
} from "@zundra/protocol/session";
import type { DevicePresence } from "@zundra/protocol/session";
import type * as z from "zod/mini";

/** A sync problem ends with the next success of the same source. */
export type SyncSource = "stream" | "index" | "outbox";

/** What the session client tells, once it is in force. */
export type SessionChange =
  | {
      type: "document";
      document: SessionDocument;
      /** The one event that made this document of the one before; absent if more may have changed. */
      event?: SessionEvent;
    }
  | { type: "index" }
  | { type: "workspace" }
  | { type: "reconnected" }
  | { type: "attention"; message: AttentionMessage }
  | { type: "error"; source: SyncSource; message: string }
  | { type: "recovered"; source: SyncSource };

export type AttentionMessage = Extract<
  ServerMessage,
  { type: "attention.notice" | "attention.dismiss" }
>;

/** A change that waits until the service can be reached. */
export type WaitingChange = {
  order: number;
  /** Makes a change that arrives twice count once. */
  key: string;
  chatId: string;
  at: string;
  /** The HTTP status with which the service refused it for good. */
  failure?: number;
} & (
  | { kind: "create"; session: SessionSummary }
  | { kind: "send"; submission: TurnSubmission }
  | { kind: "patch"; patch: SessionPatch }
);

export type CachedSummary = SessionSummary & { lastTurnActivityAt?: string };

/** What is needed to show a workspace before the network answers. */
export interface StartupRead {
  preferences?: unknown;
  view?: {
    bootstrap: unknown;
    drafts: unknown;
    summaries: CachedSummary[];
    document: SessionDocument;
    outbox: WaitingChange[];
    personalBots?: unknown;
  };
}

/** The account's data as this computer keeps it. All windows of the account share it. */
export interface SessionCache {
  metadata(name: string): Promise<unknown>;
  putMetadata(name: string, value: unknown): Promise<void>;
  /** Changes a record entry by entry, so that windows lose nothing of each other's. */
  mutateMetadata<Value>(
    name: string,
    initial: Value,
    mutate: (value: Value) => void,
  ): Promise<Value>;
  startup(chatId?: string): Promise<StartupRead>;
  document(chatId: string, touch?: boolean): Promise<SessionDocument | undefined>;
  snapshot(document: SessionDocument): Promise<SessionDocument>;
  removeSession(chatId: string): Promise<void>;
}

export type CloudMethod = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

/** One account's connection with the workspace service: what the facade and its groups ask of it. */
export interface CloudSession {
  readonly isOnline: boolean;
  readonly cache: Promise<SessionCache>;
  onChange(listener: (change: SessionChange) => void): () => void;
  /** Gives what the service answers; rejects with an error that has its `code` and `status`. */
  request(
    path: string,
    method?: CloudMethod,
    body?: unknown,
    idempotencyKey?: string,
  ): Promise<unknown>;
  start(): void;
  dispose(): void;

  summaries(): Promise<CachedSummary[]>;
  refreshIndex(): Promise<void>;
  get(chatId: string): Promise<SessionDocument>;
  inspect(chatId: string): Promise<SessionDocument>;
  watch(chatId: string): Promise<void> | void;
  unwatch(chatId: string): void;
  evictLive(chatId: string): void;
  prewarm(chatId: string): void;
  reportPresence(presence: z.infer<typeof DevicePresence>): void;

  create(config: SessionConfig, deferred?: boolean): Promise<SessionDocument>;
  ensureCreated(chatId: string): Promise<void>;
  send(chatId: string, submission: TurnSubmission): Promise<void>;
  patchOfflineAware(chatId: string, patch: SessionPatch): Promise<SessionDocument>;
  /** A request about one chat that answers with the chat. */
  change(
    chatId: string,
    suffix: string,
    method: CloudMethod,
    body?: unknown,
  ): Promise<SessionDocument>;
  pending(chatId?: string): Promise<WaitingChange[]>;
  /** Takes a message that waits, or was refused, out again. */
  withdraw(chatId: string, clientMessageId: string): Promise<TurnSubmission | undefined>;
  submissionStatus(
    chatId: string,
    clientMessageId: string,
  ): Promise<"queued" | "accepted" | "absent">;
  adoptProject(
    chatId: string,
    project: { id: string; cwd: string; createdAt: string },
  ): Promise<void>;
}
