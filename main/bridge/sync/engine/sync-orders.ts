import type { FolderCheck, SyncConflict } from "@zundra/protocol/records/device-bridge";
import type { MountGrant } from "../../context.ts";
import type { ContextFolder, EncodedFolder, PackedFolder } from "./context-folder.ts";
import type { PassResult } from "./cloud-pass.ts";
import type { SparsePass } from "./sparse-pass.ts";
import type { PlannedUpload } from "./sync-service.ts";

/** A folder that the cloud has too, and where the sync keeps what it needs for it. */
export interface FolderOrder {
  mount: MountGrant;
  workspaceId: string;
  base: string | null;
  /** Private, and of this workspace alone. */
  stateFolder: string;
  staging: string;
  backups: string;
}

export type CheckoutOrder = Omit<FolderOrder, "mount"> & {
  parent: MountGrant;
  name: string;
  /** Where folders are noted that aren't whole yet. */
  checkouts: string;
};

/** What the program asks of the sync, by name. */
export interface SyncOrders {
  preflight: (order: { folder: string }) => FolderCheck;
  pass: (order: FolderOrder & SparsePass) => PassResult;
  packContext: (folder: ContextFolder) => PackedFolder;
  encodeContext: (folder: ContextFolder) => EncodedFolder;
  /** Makes a new folder `name` in `parent`. */
  checkout: (order: CheckoutOrder) => { root: string; identity: string; base: string | null };
  /** Proves that a folder and the cloud have a past in common, and begins there. */
  link: (order: FolderOrder) => null;
  resolve: (order: FolderOrder & { files: SyncConflict[]; choice: "local" | "cloud" }) => null;
}

/** What the sync asks of the program, which has the account's token and the way into the net. */
export interface ServiceCalls {
  /** Long texts come and go as private files. */
  api: (call: {
    path: string;
    method: "GET" | "POST";
    body?: TextOrFile;
    /** Where a long answer may be written. */
    answer: string;
  }) => TextOrFile & { now: number };
  upload: (call: { upload: PlannedUpload; file: string; offset: number }) => number;
  download: (call: { url: string; size: number; file: string }) => boolean;
}

export type TextOrFile = { text: string } | { file: string };

export interface Failure {
  code: string;
  conflicts?: SyncConflict[];
}

type Outcome = { value: unknown } | { failure: Failure };

export type ToSync =
  | { kind: "order"; id: number; name: keyof SyncOrders; order: unknown }
  | ({ kind: "answer"; id: number } & Outcome);

export type FromSync =
  | { kind: "call"; id: number; name: keyof ServiceCalls; call: unknown }
  | ({ kind: "done"; id: number } & Outcome);
