import type { SyncConflict, SyncPolicy } from "@zundra/protocol/records/device-bridge";
import type { SendToWorkspace } from "./send-to-workspace.ts";

/**
 * A failure with a code of lower-case letters, digits and underscores. Requests of the service hear of "scope",
 * "conflict", "denied", "expired" and "unavailable"; every other code is "failed" there.
 */
export class BridgeError extends Error {
  override name = "BridgeError";
  readonly code: string;

  constructor(code: string, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

/** What a file worker needs to know of a folder. It goes along with each of its calls. */
export interface MountGrant {
  /** The folder's real path. */
  root: string;
  /** The folder's own: a moved one keeps it, another one in its place has another. */
  identity: string;
  policy: SyncPolicy;
  /** Present where the folder may never be stored in the cloud. */
  cloudAllowed?: false;
}

/** A folder that the user has mounted, as the registry keeps it. */
export interface MountRecord extends MountGrant {
  /** Its workspace. */
  id: string;
  /** The service's revision of the last pass of the sync; null before the first. */
  base: string | null;
  /** The chat that came last, and all of them. */
  chatId?: string;
  chatIds?: string[];
  projectId?: string;
  repoFingerprint?: string;
  remoteUrl?: string;
  branch?: string | null;
  headCommit?: string | null;
  dirtyCount?: number | null;
}

/** Whether the cloud has the folder's files too. */
export const isShared = ({ policy }: MountGrant): boolean =>
  policy === "cloud" || policy === "sparse";

/** Works on the files of one folder, one operation at a time, in a process of its own. */
export interface FileWorker {
  /** Fails with a `BridgeError`. "offline" may mean that the work was done. */
  call(operation: string, args?: Readonly<Record<string, unknown>>): Promise<unknown>;
  close(): Promise<void>;
}

/** A mounted folder that is there and open. */
export interface LiveMount {
  /** The registry's own record: what changes in it is kept by `saveMount`. */
  readonly record: MountRecord;
  /** Serves requests. */
  readonly io: FileWorker;
  /** Looks through the whole folder, so that no request waits for it. */
  readonly scan: FileWorker;
  /** Released, or the bridge has ended. */
  closed: boolean;
}

/** Keeps the folders that the cloud has too in step with it. */
export interface FolderSync {
  /** Joins a pass that runs; one more follows. */
  run(workspaceId: string, force?: boolean): Promise<void>;
  status(workspaceId: string): {
    syncing: boolean;
    lastError?: string;
    truncation?: unknown;
    conflicts?: SyncConflict[];
  };
}

/** Files that only the user can settle, and where they are shown. */
export interface ConflictNews {
  workspaceId: string;
  chatId?: string;
  projectId?: string;
  files: SyncConflict[];
}

/** Not everything of a folder could go along. */
export interface SyncWarning {
  code: string;
  cwd?: string;
  skippedFiles?: number;
  skippedBytes?: number;
  limitReached?: string;
}

/** What pages hear of the bridge. */
export type BridgeNews =
  | { synced: true; workspaceId?: string }
  | { workspaceId: string; error: string }
  | { workspaceId: string; warning: SyncWarning };

/** One authenticated call to the workspace service. Fails with a `BridgeError` that has the service's code. */
export type WorkspaceApi = (
  path: string,
  method?: "GET" | "POST",
  body?: unknown,
) => Promise<unknown>;

/** The only thing that the families of the bridge share. */
export interface BridgeContext {
  /** Whose bridge it is. */
  readonly uid: string;
  readonly deviceId: string;
  /** Private: the registry, grants, and copies of what was replaced. */
  readonly folder: string;
  /** The open ones by their workspaces, in the order in which they were opened. */
  readonly mounts: ReadonlyMap<string, LiveMount>;
  readonly api: WorkspaceApi;
  /** The same for what is too long to be read here. */
  readonly send: SendToWorkspace;
  /** Aborted once, when the bridge ends. */
  readonly stopped: AbortSignal;
  /** By the service's clock, in which deadlines are given. */
  now(): number;
  /** Keeps what has changed in a mount's record. */
  saveMount(workspaceId: string): void;
  tell(news: BridgeNews): void;
  tellConflicts(news: ConflictNews): void;
}
