import type { ServerMessage, SessionDocument } from "@zundra/protocol/session";

/** What can be out of step with the service. */
export type SyncSource = "stream" | "index" | "outbox";

/** What the session client tells its listeners. */
export type WorkspaceSessionChange =
  | { type: "document"; document: SessionDocument }
  /** The cached list of chats is another one now. */
  | { type: "index" }
  /** The service says that something else of the workspace changed. */
  | { type: "workspace" }
  | { type: "reconnected" }
  | {
      type: "attention";
      message: Extract<ServerMessage, { type: "attention.notice" | "attention.dismiss" }>;
    }
  /** Messages will not go out; `outbox.refused()` has them, `outbox.withdraw` takes one back. */
  | { type: "refused"; chatId: string }
  | { type: "error"; source: SyncSource; message: string }
  | { type: "recovered"; source: SyncSource };
