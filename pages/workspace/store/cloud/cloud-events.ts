import type { ChatListRow } from "@zundra/protocol/records/chat";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { AttentionNotice } from "@zundra/protocol/session";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { AccountDevice } from "../workspace-api.ts";

/** Whether something of the account's workspace is the same here and in the cloud. */
export type SyncState = "synced" | "unavailable";

/** What happens in a workspace of the cloud, beside what happens in any. */
export type CloudEvent =
  /** All that a chat asks now. */
  | { type: "workspace-requests"; chatId: string; requests: readonly PendingRequest[] }
  /** More may be other in the chat than events have told. */
  | { type: "chat-replaced"; chatId: string }
  /** Chats have come or changed, on whichever device: these, or nobody knows which. */
  | { type: "chat-list-updated"; rows?: readonly ChatListRow[] }
  /** Messages that waited for the service won't go out. */
  | { type: "message-refused"; chatId: string }
  | { type: "workspace-changed" }
  | { type: "workspace-settings" }
  | {
      type: "devices-updated";
      devices: readonly AccountDevice[];
      projects?: readonly ProjectRecord[];
      settings?: Partial<WorkspaceSnapshot["settings"]>;
    }
  | { type: "workspace-sync-state"; source: string; state: SyncState; message?: string }
  | { type: "draft-sync-state"; state: SyncState; message?: string }
  | { type: "attention.notice"; notice: AttentionNotice }
  | { type: "attention.dismiss"; chatId: string; requestId?: string | undefined };
