import * as z from "zod/mini";
import { record } from "./record.ts";

export const syncPolicySchema = z.enum(["local", "cloud", "sparse", "bridge-only"]);
export type SyncPolicy = z.infer<typeof syncPolicySchema>;

/** A folder of this device that the account's cloud workspace may reach. */
export const mountSchema = record({
  workspaceId: z.string(),
  path: z.string(),
  name: z.optional(z.string()),
  syncPolicy: syncPolicySchema,
  deviceId: z.string(),
  repoFingerprint: z.optional(z.nullable(z.string())),
  remoteUrl: z.optional(z.nullable(z.string())),
});
export type Mount = z.infer<typeof mountSchema>;

/** Where a workspace's files lie on this device. */
export const localCopySchema = record({ path: z.string(), workspaceId: z.string() });
export type LocalCopy = z.infer<typeof localCopySchema>;

/** What is to be known of a folder before it may go to the cloud. */
export const folderCheckSchema = record({
  path: z.string(),
  name: z.string(),
  files: z.number(),
  bytes: z.number(),
  /** Counting took too long and stopped early. */
  partial: z.boolean(),
  cloudAllowed: z.boolean(),
  /** The folder belongs to another cloud storage. */
  managed: z.boolean(),
  largeFiles: z.array(z.string()),
  externalLinks: z.array(z.string()),
});
export type FolderCheck = z.infer<typeof folderCheckSchema>;

const hash = z.optional(z.nullable(z.string()));
const mode = z.optional(z.nullable(z.number()));

/** A file that differs between device and cloud. Pages send it back exactly as they got it. */
export const syncConflictSchema = record({
  path: z.string(),
  basePath: z.optional(z.nullable(z.string())),
  localPath: z.optional(z.nullable(z.string())),
  cloudPath: z.optional(z.nullable(z.string())),
  beforeHash: hash,
  beforeMode: mode,
  diskHash: hash,
  diskMode: mode,
  afterHash: hash,
  afterMode: mode,
  diskIdentity: z.optional(z.string()),
  cloudIdentity: z.optional(z.string()),
});
export type SyncConflict = z.infer<typeof syncConflictSchema>;

const mountStatusSchema = record({
  workspaceId: z.string(),
  chatId: z.optional(z.string()),
  chatIds: z.array(z.string()),
  projectId: z.optional(z.string()),
  cwd: z.string(),
  branch: z.optional(z.nullable(z.string())),
  repoFingerprint: z.optional(z.string()),
  connected: z.boolean(),
  syncPolicy: syncPolicySchema,
  syncing: z.boolean(),
  lastError: z.optional(z.nullable(z.string())),
  truncation: z.optional(z.unknown()),
  conflicts: z.optional(z.array(syncConflictSchema)),
});
export type MountStatus = z.infer<typeof mountStatusSchema>;

/** This device, and whether the account's cloud workspace reaches it. */
export const bridgeStatusSchema = record({
  connected: z.boolean(),
  deviceId: z.optional(z.string()),
  machineKey: z.optional(z.string()),
  clientKind: z.literal("desktop"),
  deviceName: z.string(),
  platform: z.string(),
  formFactor: z.string(),
  osVersion: z.optional(z.string()),
  hardware: z.optional(z.string()),
  hardwareModel: z.optional(z.string()),
  appVersion: z.optional(z.string()),
  mounts: z.array(mountStatusSchema),
});
export type BridgeStatus = z.infer<typeof bridgeStatusSchema>;
