import * as z from "zod/mini";
import { StorageMode } from "../manifest.ts";
import { syncPolicySchema } from "./device-bridge.ts";
import { record, time } from "./record.ts";

const text = z.optional(z.nullable(z.string()));
const flag = z.optional(z.boolean());

/** A copy of a project on one device. */
const replicaSchema = record({
  deviceId: z.string(),
  workspaceId: z.string(),
  cwd: text,
  online: flag,
  syncPolicy: z.optional(syncPolicySchema),
  branch: text,
  machineKey: text,
  deviceName: text,
  platform: text,
});

/** A named working folder of the sidebar. The later fields are those of projects that the account has on every device. */
export const projectRecordSchema = record({
  /** "folder:…" for a folder that was recorded only to keep its state. */
  id: z.string(),
  name: z.string(),
  /** A path of a device, "cloud://…" or "git://…". */
  cwd: z.string(),
  createdAt: time,
  /** Absent while the project is active. */
  state: z.optional(z.enum(["archived", "removed"])),
  kind: z.optional(z.enum(["desktop", "cloud", "remote-git"])),
  storageMode: z.optional(StorageMode),
  /** Some device, or the cloud, has its files at hand. */
  available: flag,
  defaultWorkspaceId: text,
  primaryDeviceId: text,
  remoteUrl: text,
  replicas: z.optional(z.array(replicaSchema)),
});
export type ProjectRecord = z.infer<typeof projectRecordSchema>;
