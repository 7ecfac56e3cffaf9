import { lstatSync, realpathSync } from "node:fs";
import { basename, dirname, join, relative, sep } from "node:path";
import { isPortablePath } from "@zundra/protocol/paths";
import { isInside } from "../files/inside.ts";
import { type BridgeContext, BridgeError, type FolderSync } from "./context.ts";
import { newBackup } from "./rollback.ts";
import { isGitFolder } from "./served-names.ts";
import type { FilePart } from "./worker/file-reads.ts";

const rulesFile = ".zundraignore";
const longestRules = 65_536;

export interface ExcludeOptions {
  /** Only for a folder that the cloud has already. */
  cloudRequired?: boolean;
}

/** Keeps files of a mounted folder on this computer, by rules that lie in the folder itself. */
export async function excludeFiles(
  context: Pick<BridgeContext, "folder" | "mounts">,
  sync: FolderSync,
  workspaceId: string,
  paths: readonly string[],
  { cloudRequired = false }: ExcludeOptions = {},
): Promise<void> {
  const mount = context.mounts.get(workspaceId);
  const isFit = mount && !mount.closed && (!cloudRequired || mount.record.policy === "cloud");
  if (!isFit) throw new BridgeError("cloud_mount_required");
  if (paths.length === 0) return;
  const { record, io } = mount;
  const rules = paths.map((path) => ruleFor(record.root, path, !cloudRequired));

  const isCloud = record.policy === "cloud";
  if (isCloud) await settled(sync, workspaceId);
  const old = (await io.call("read", { path: rulesFile }).catch(noneIfMissing)) as
    FilePart | undefined;
  if (old && old.size > longestRules) throw new BridgeError("ignore_rules_too_large");
  const text = Buffer.from(old?.data ?? "", "base64").toString("utf8");
  const lines = new Set(text.split(/\r?\n/));
  const added = [...new Set(rules)].filter((rule) => !lines.has(rule));
  if (added.length > 0) {
    const start = text === "" || text.endsWith("\n") ? text : `${text}\n`;
    const next = Buffer.from(`${start}${added.join("\n")}\n`);
    if (next.length > longestRules) throw new BridgeError("ignore_rules_too_large");
    await io.call("write", {
      path: rulesFile,
      data: next.toString("base64"),
      expectedHash: old?.sha256 ?? null,
      mode: old?.mode ?? 0o600,
      backup: newBackup(context, workspaceId),
    });
  }
  if (isCloud) await sync.run(workspaceId, true);
}

/** A pass that runs may still know the old rules. A full cloud is the very reason to leave files out. */
async function settled(sync: FolderSync, workspaceId: string): Promise<void> {
  if (!sync.status(workspaceId).syncing) return;
  try {
    await sync.run(workspaceId);
  } catch (error) {
    const isFull = error instanceof BridgeError && error.code === "storage_quota_exceeded";
    if (!isFull) throw error;
  }
}

function noneIfMissing(error: unknown): undefined {
  if (error instanceof BridgeError && error.code === "missing") return undefined;
  throw error;
}

/** The rule that leaves out this one file, and nothing else. */
function ruleFor(root: string, path: string, mayBeLink: boolean): string {
  const status = lstatSync(path, { throwIfNoEntry: false });
  const isLink = status?.isSymbolicLink() ?? false;
  if (!status || (isLink ? !mayBeLink : !status.isFile())) throw new BridgeError("scope");
  const real = isLink
    ? join(realpathSync.native(dirname(path)), basename(path))
    : realpathSync.native(path);
  const inner = relative(root, real).split(sep).join("/");
  const isFit =
    isInside(root, real) &&
    isPortablePath(inner) &&
    inner !== rulesFile &&
    !isGitFolder(inner.split("/")[0] ?? "");
  if (!isFit) throw new BridgeError("scope");
  return `/${inner.replace(/[*?[\]!# ]/g, "\\$&")}`;
}
