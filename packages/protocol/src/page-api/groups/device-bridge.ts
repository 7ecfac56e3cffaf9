import * as z from "zod/mini";
import {
  bridgeStatusSchema,
  folderCheckSchema,
  localCopySchema,
  mountSchema,
  type SyncConflict,
  syncConflictSchema,
  syncPolicySchema,
} from "../../records/device-bridge.ts";
import { record, time } from "../../records/record.ts";
import { chatId, id, input, nothing, path, uid } from "../arguments.ts";
import { call, event } from "../members.ts";

const workspaceId = { workspaceId: id };
const projectId = { projectId: z.nullish(id) };

/** Chats that earlier versions kept on this device alone. */
export const deviceHistory = {
  /** Asks the user first; empty when refused. */
  list: call(
    "zundra:device-history",
    [],
    z.array(record({ id: z.string(), title: z.string(), updatedAt: time })),
  ),
  /** Copies a chat into the account's workspace; null when the user refuses. */
  copy: call("zundra:import-device-chat", [{ id }], z.nullable(z.string())),
};

const reclaimCandidate = z.object({
  workspaceId: id,
  cwd: path,
  projectId: z.nullish(id),
  syncPolicy: z.nullish(syncPolicySchema),
});

/** Folders of this device in the account's cloud workspace. */
export const localBridge = {
  /** The user picks files that must not go to the cloud. */
  keepFilesLocal: call("zundra:bridge-keep-files-local", [uid, workspaceId], nothing),
  preflight: call("zundra:bridge-preflight", [uid, { folder: path }], folderCheckSchema),
  /** Makes a new folder below the home folder. */
  createFolder: call("zundra:bridge-create-folder", [uid], z.string()),
  enableCloud: call(
    "zundra:bridge-enable-cloud",
    [uid, { folder: path }, { excludedFiles: z.nullish(z.array(path)) }],
    mountSchema,
  ),
  /** The user picks a folder; null when cancelled. */
  choose: call("zundra:bridge-choose", [uid], z.nullable(mountSchema)),
  resolve: call("zundra:bridge-resolve", [uid, { folder: path }], mountSchema),
  /** Makes a local copy where the user wants it, or shows the one that is there. */
  checkout: call(
    "zundra:bridge-checkout",
    [uid, workspaceId, { name: path }, projectId],
    z.nullable(localCopySchema),
  ),
  linkGit: call("zundra:bridge-link-git", [uid, { projectId: id }], z.nullable(localCopySchema)),
  disableCloud: call("zundra:bridge-disable-cloud", [uid, workspaceId], localCopySchema),
  bind: call("zundra:bridge-bind", [uid, workspaceId, chatId, projectId], nothing),
  /** Takes back what the chat may read of this device's files. */
  revokeContexts: call("zundra:bridge-revoke-contexts", [uid, chatId], nothing),
  status: call("zundra:bridge-status", [], bridgeStatusSchema),
  /** Whether chats elsewhere may run commands here, and reach more than the mounted folders. */
  consent: call("zundra:bridge-consent", [uid], z.boolean()),
  setConsent: call("zundra:bridge-set-consent", [uid, { given: z.boolean() }], nothing),
  /** Takes this machine's folders back after a new installation; none for another account. */
  reclaim: call(
    "zundra:bridge-reclaim",
    [uid, { candidates: z.array(reclaimCandidate) }],
    record({ reclaimed: z.array(z.string()) }),
    { anyAccount: true },
  ),
  /** The user picks the folder that a workspace's files lie in now; null for another account. */
  reconnect: call(
    "zundra:bridge-reconnect",
    [uid, workspaceId, projectId, { defaultPath: z.nullish(path) }],
    z.nullable(localCopySchema),
    { anyAccount: true },
  ),
  /** Settles conflicts; `files` as they came with `onConflicts`. */
  review: call(
    "zundra:bridge-review",
    [
      uid,
      workspaceId,
      { files: z.array(input<SyncConflict>()) },
      { choice: z.enum(["local", "cloud"], "scope") },
    ],
    nothing,
  ),
  pull: call(
    "zundra:bridge-pull",
    [uid, { localWorkspaceId: id }, { sourceWorkspaceId: id }],
    record({ synced: z.number(), branch: z.nullable(z.string()) }),
  ),
  onConflicts: event(
    "zundra:bridge-conflicts",
    record({
      workspaceId: z.string(),
      chatId: z.optional(z.string()),
      projectId: z.optional(z.string()),
      files: z.array(syncConflictSchema),
    }),
  ),
  onStatus: event(
    "zundra:bridge-status-change",
    record({
      /** Absent after an account change. */
      workspaceId: z.optional(z.string()),
      synced: z.optional(z.literal(true)),
      error: z.optional(z.string()),
      warning: z.optional(
        record({
          code: z.string(),
          skippedFiles: z.optional(z.number()),
          skippedBytes: z.optional(z.number()),
        }),
      ),
    }),
  ),
};
