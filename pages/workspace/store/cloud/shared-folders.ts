import type { Translate } from "@zundra/localization/strings";
import type { PageApi } from "@zundra/protocol/page-api/types";
import type { MountStatus, SyncConflict } from "@zundra/protocol/records/device-bridge";
import type { ChatFolder } from "@zundra/protocol/paths";
import type { RestorePlanFile } from "@zundra/protocol/records/restore-plan";
import type { Notices } from "../notices.ts";
import type { RestoreConflict } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

type BridgeEvents = PageApi["localBridge"];
type ConflictNews = Parameters<Parameters<BridgeEvents["onConflicts"]>[0]>[0];
type StatusNews = Parameters<Parameters<BridgeEvents["onStatus"]>[0]>[0];

export interface SharedFoldersOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
}

/** Folders that this device and the cloud both have: how they fare, and what only the user can settle there. */
export class SharedFolders {
  readonly #options: SharedFoldersOptions;

  constructor(options: SharedFoldersOptions) {
    this.#options = options;
  }

  /** Shown only where somebody works with these files. */
  readonly conflictsFound = (news: ConflictNews): void => {
    const { state } = this.#options;
    const { chat, selected } = state.getSnapshot();
    if (news.files.length === 0 || !isAbout(news, chat, selected)) return;
    state.commit({ restoreConflict: conflictOf(news, selected ?? news.chatId ?? "") });
  };

  readonly statusChanged = ({ error, warning }: StatusNews): void => {
    const { notices, translate } = this.#options;
    if (error === "storage_quota_exceeded") {
      notices.setNotice(translate("storage.quotaExceeded"), true);
    } else if (error === "git_sync_conflict") {
      notices.setNotice(translate("local.bridge.historiesDiffer"), true);
    } else if (error === "external_symlink_requires_selection") {
      notices.setNotice(translate("local.bridge.linkLeadsOut"), true);
    } else if (error === "mount_disconnected") {
      notices.setNotice(translate("local.bridge.folderReplaced"), true);
    } else if (error === "device_storage_full") {
      notices.setNotice(translate("local.feedback.diskFull"), true);
      // The files themselves are shown in a dialog.
    } else if (error !== undefined && error !== "sync_conflict") {
      notices.setNotice(translate("bridge.syncFailed"), true);
    } else if (warning?.code === "sync_rules_not_used") {
      notices.setNotice(translate("local.bridge.rulesNotUsed"), true);
    } else if (warning?.code === "sync_files_left_out") {
      notices.setNotice(translate("local.bridge.filesLeftOut"));
    } else if (warning?.code === "sync_truncated") {
      const { skippedFiles: count = 0, skippedBytes = 0 } = warning;
      const size = Math.max(1, Math.round(skippedBytes / 1_048_576));
      notices.setNotice(translate("bridge.syncTruncated", { count, size }));
    }
  };

  /** What was found before the chat was opened is shown now. */
  readonly look = async (chatId: string): Promise<void> => {
    const { api, state } = this.#options;
    const isFolderChat = () => {
      const { selected, chat } = state.getSnapshot();
      return selected === chatId && chat?.scope === "folder";
    };
    if (!isFolderChat() || !api?.localBridge?.status) return;
    const status = await api.localBridge.status().catch(() => undefined);
    if (!isFolderChat()) return;
    const { chat } = state.getSnapshot();
    const mount = status?.mounts.find(
      (one) => (one.conflicts?.length ?? 0) > 0 && isAbout(one, chat, chatId),
    );
    if (mount?.conflicts) this.conflictsFound(newsOf(mount, mount.conflicts));
  };

  readonly settle = async (
    { workspaceId, bridgeFiles }: RestoreConflict,
    choice: "local" | "cloud",
  ): Promise<boolean> => {
    const { api, state, notices } = this.#options;
    const uid = state.getSnapshot().identity.user?.uid;
    const review = api?.localBridge?.review;
    if (!uid || !review || !workspaceId || !bridgeFiles) return false;
    try {
      await review(uid, workspaceId, [...bridgeFiles], choice);
      return true;
    } catch (error) {
      notices.notifyError(error);
      return false;
    }
  };
}

const newsOf = (
  { workspaceId, chatId, projectId }: MountStatus,
  files: SyncConflict[],
): ConflictNews => ({
  workspaceId,
  ...(chatId && { chatId }),
  ...(projectId && { projectId }),
  files,
});

const isAbout = (
  { chatId, workspaceId, projectId }: Omit<ConflictNews, "files">,
  chat: ChatFolder | null | undefined,
  selected: string | null,
): boolean =>
  (selected !== null && chatId === selected) ||
  (chat?.workspaceId !== undefined && chat.workspaceId === workspaceId) ||
  (!!projectId && chat?.projectId === projectId);

function conflictOf({ workspaceId, files }: ConflictNews, chatId: string): RestoreConflict {
  // One file here may stand in the way of several.
  const rows = [...new Map(files.map((file) => [file.path, planFileOf(file)])).values()];
  const count = rows.length;
  return {
    kind: "bridge",
    workspaceId,
    bridgeFiles: files,
    turnId: workspaceId,
    plan: {
      chatId,
      turnId: workspaceId,
      totalFiles: count,
      conflictCount: count,
      restorableCount: 0,
      alreadyRestoredCount: 0,
      cleanCount: 0,
      mergeableCount: 0,
      hasConflicts: true,
      files: rows,
    },
  };
}

function planFileOf({ path, beforeHash, afterHash, diskHash }: SyncConflict): RestorePlanFile {
  const kept = afterHash ? "update" : "delete";
  return {
    path,
    relativePath: path,
    kind: beforeHash ? kept : "add",
    status: "conflict",
    targetHash: afterHash ?? null,
    expectedCurrentHash: beforeHash ?? null,
    diskHash: diskHash ?? null,
  };
}
