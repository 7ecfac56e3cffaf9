import type { MountGrant } from "../../context.ts";
import type { Commit } from "../../worker/commit.ts";
import type { SyncService } from "./sync-service.ts";
import type { SyncState } from "./sync-state.ts";

/** A mounted folder, its workspace, and what is needed to keep them in step. */
export interface SyncedFolder {
  mount: MountGrant;
  workspaceId: string;
  service: SyncService;
  state: SyncState;
  commit: Commit;
  staging: string;
  /** Gets a folder for each merge that replaces something. */
  backups: string;
  /** The last revision that both sides had, as far as the program itself knows. */
  base: string | null;
}
