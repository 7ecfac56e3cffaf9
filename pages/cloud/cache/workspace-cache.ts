import type { SessionDocument, SessionSummary } from "@zundra/protocol/session";
import type { NewOutboxEntry, OutboxEntry } from "./outbox-entry.ts";

export interface CachedSummary extends SessionSummary {
  lastTurnActivityAt?: string;
}

/** A file that was attached while the service was out of reach. */
export interface StagedAttachment {
  id: string;
  chatId: string;
  name: string;
  mimeType: string;
  size: number;
  sha256: string;
  blob: Blob;
}

/** What there is to show before the network answers. */
export interface CachedStart {
  preferences: unknown;
  view?: {
    bootstrap: unknown;
    drafts: unknown;
    summaries: CachedSummary[];
    document: SessionDocument;
    outbox: OutboxEntry[];
    personalBots: unknown;
  };
}

/**
 * A user's workspace as this computer knows it: shared by all windows of the account. Each call is
 * one transaction.
 */
export declare class WorkspaceCache {
  static open(uid: string): Promise<WorkspaceCache>;
  close(): void;

  metadata(name: string): Promise<unknown>;
  putMetadata(name: string, value: unknown): Promise<void>;
  /**
   * Changes a record that several windows share: `mutate` gets what is stored now (or `initial`),
   * changes its own entries in it and leaves the others.
   */
  mutateMetadata<Value>(
    name: string,
    initial: Value,
    mutate: (value: Value) => void,
  ): Promise<Value>;

  summaries(): Promise<CachedSummary[]>;
  allDocuments(): Promise<SessionDocument[]>;
  document(chatId: string, touch?: boolean): Promise<SessionDocument | undefined>;
  startup(chatId?: string): Promise<CachedStart>;
  removeSession(chatId: string): Promise<void>;

  enqueue(entry: NewOutboxEntry, document?: SessionDocument): Promise<void>;
  pending(chatId?: string): Promise<OutboxEntry[]>;

  stageAttachment(attachment: StagedAttachment): Promise<void>;
  stagedAttachment(id: string): Promise<StagedAttachment | undefined>;
  stagedAttachments(chatId: string): Promise<StagedAttachment[]>;
  removeStagedAttachment(id: string): Promise<void>;
}
