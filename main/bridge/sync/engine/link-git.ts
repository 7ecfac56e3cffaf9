import { createHash } from "node:crypto";
import type { ManifestEntry } from "@zundra/protocol/manifest";
import { isPortablePath, validRelativeLinkTarget } from "@zundra/protocol/paths";
import { BridgeError } from "../../context.ts";
import { readHead, type SyncedFolder } from "./cloud-pass.ts";
import { GitRepository } from "./git-repository.ts";

const MiB = 1024 * 1024;
const longestTarget = 4096;
const commitForm = /^[0-9a-f]{40,64}$/;
const fileRecord = /^(100644|100755|120000) blob ([0-9a-f]{40,64})\t([^]+)$/;

/**
 * Finds the last commit that the user's own copy of a repository and the cloud have in common. The files of that commit
 * are what both sides are compared with first, so that nothing is written over.
 */
export async function linkToHistory(folder: SyncedFolder): Promise<void> {
  const head = await readHead(folder);
  const commit = head.manifest?.gitState?.headCommit ?? "";
  if (!commitForm.test(commit)) throw new BridgeError("git_baseline_unavailable");
  const repository = new GitRepository(folder.mount);
  const common = repository.try("merge-base", "HEAD", commit) ?? "";
  if (!commitForm.test(common)) throw new BridgeError("unrelated_folder_requires_new_clone");
  const listed = repository.try("ls-tree", "-r", "-z", "--full-tree", common);
  if (listed === undefined) throw new BridgeError("git_baseline_unavailable");
  const records = listed.split("\0").filter(Boolean);
  const entries = records.map((record) => readEntry(repository, record));
  folder.state.agree({ base: null, entries, gitBaseline: common });
}

function readEntry(repository: GitRepository, record: string): ManifestEntry {
  if (record.startsWith("160000 ")) throw new BridgeError("git_submodule_requires_checkout");
  const [, kind, blob = "", relPath = ""] = fileRecord.exec(record) ?? [];
  if (!kind || !isPortablePath(relPath)) throw new BridgeError("invalid_git_tree");
  const bytes = repository.readBlob(blob);
  if (!bytes) throw new BridgeError("git_baseline_unavailable");
  const facts = { relPath: relPath.normalize("NFC"), mtimeMs: 0 };
  if (kind === "120000") {
    const target = bytes.toString();
    if (bytes.length > longestTarget) throw new BridgeError("invalid_git_symlink");
    if (!validRelativeLinkTarget(relPath, target)) throw new BridgeError("external_symlink");
    return { ...facts, tier: "L", size: 0, mode: 0o777, target };
  }
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const size = bytes.length;
  const mode = kind === "100755" ? 0o755 : 0o644;
  return { ...facts, tier: size < 2 * MiB ? "A" : "C", size, mode, sha256 };
}
