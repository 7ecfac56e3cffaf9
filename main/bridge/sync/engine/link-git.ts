import { createHash, randomUUID } from "node:crypto";
import { closeSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { ManifestEntry } from "@zundra/protocol/manifest";
import { isPortablePath, validRelativeLinkTarget } from "@zundra/protocol/paths";
import { BridgeError } from "../../context.ts";
import { createFile, readAt } from "../../worker/file-reads.ts";
import { readHead } from "./cloud-head.ts";
import type { SyncedFolder } from "./synced-folder.ts";
import { GitRepository } from "./git-repository.ts";

const MiB = 1024 * 1024;
const longestTarget = 4096;
/** Of the files that git prints at a time. A longer one comes alone. */
const batchBytes = 64 * MiB;
const commitForm = /^[0-9a-f]{40,64}$/;
const fileRecord = /^(100644|100755|120000) blob ([0-9a-f]{40,64}) +(\d+)\t([^]+)$/;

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
  const listed = repository.try("ls-tree", "-r", "-l", "-z", "--full-tree", common);
  if (listed === undefined) throw new BridgeError("git_baseline_unavailable");
  const files = listed.split("\0").filter(Boolean).map(readRecord);
  const entries = inBatches(files).flatMap((batch) => readFiles(repository, batch, folder.staging));
  folder.state.agree({ base: null, entries, gitBaseline: common });
}

interface CommittedFile {
  kind: string;
  blob: string;
  size: number;
  relPath: string;
}

function readRecord(record: string): CommittedFile {
  if (record.startsWith("160000 ")) throw new BridgeError("git_submodule_requires_checkout");
  const [, kind, blob = "", size, relPath = ""] = fileRecord.exec(record) ?? [];
  if (!kind || !isPortablePath(relPath)) throw new BridgeError("invalid_git_tree");
  return { kind, blob, size: Number(size), relPath };
}

function inBatches(files: readonly CommittedFile[]): CommittedFile[][] {
  const batches: CommittedFile[][] = [];
  let room = 0;
  for (const file of files) {
    if (batches.length === 0 || file.size > room) {
      batches.push([]);
      room = batchBytes;
    }
    batches.at(-1)?.push(file);
    room -= file.size;
  }
  return batches;
}

function readFiles(
  repository: GitRepository,
  files: readonly CommittedFile[],
  staging: string,
): ManifestEntry[] {
  const path = join(staging, `${randomUUID()}.blobs`);
  const printed = createFile(path);
  try {
    repository.printObjects(
      files.map(({ blob }) => blob),
      printed,
    );
    let at = 0;
    return files.map((file) => {
      const title = `${file.blob} blob ${file.size}\n`;
      if (readAt(printed, at, title.length).toString() !== title) {
        throw new BridgeError("git_baseline_unavailable");
      }
      const start = at + title.length;
      at = start + file.size + 1;
      return describe(file, printed, start);
    });
  } finally {
    closeSync(printed);
    rmSync(path, { force: true });
  }
}

function describe(
  { kind, size, relPath }: CommittedFile,
  printed: number,
  start: number,
): ManifestEntry {
  const facts = { relPath: relPath.normalize("NFC"), mtimeMs: 0 };
  if (kind === "120000") {
    if (size > longestTarget) throw new BridgeError("invalid_git_symlink");
    const target = readAt(printed, start, size).toString();
    if (!validRelativeLinkTarget(relPath, target)) throw new BridgeError("external_symlink");
    return { ...facts, tier: "L", size: 0, mode: 0o777, target };
  }
  const hash = createHash("sha256");
  for (let done = 0; done < size; done += MiB) {
    hash.update(readAt(printed, start + done, Math.min(MiB, size - done)));
  }
  const mode = kind === "100755" ? 0o755 : 0o644;
  return { ...facts, tier: size < 2 * MiB ? "A" : "C", size, mode, sha256: hash.digest("hex") };
}
