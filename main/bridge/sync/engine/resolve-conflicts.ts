import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import { BridgeError } from "../../context.ts";
import { changeEntry, withApplied } from "./apply-merge.ts";
import { contentOf, findAgreement, readHead, type SyncedFolder } from "./cloud-pass.ts";
import { byPath, entryIdentity, isFile } from "./entries.ts";
import { takeSnapshot } from "./snapshot.ts";

/**
 * Settles conflicts as the user has chosen after seeing them. What was replaced here is kept; what the cloud had stays
 * in its older revisions. The next pass tells the cloud.
 */
export async function resolveConflicts(
  folder: SyncedFolder,
  shown: readonly SyncConflict[],
  choice: "local" | "cloud",
): Promise<void> {
  const { state } = folder;
  const head = await readHead(folder);
  const { manifest } = head;
  if (!manifest) throw new BridgeError("conflict");
  const cloud = byPath(manifest.entries);
  const agreement = (await findAgreement(folder, head)) ?? { base: null, entries: [] };
  const former = byPath(agreement.entries);
  const { entries } = takeSnapshot({ ...folder, known: state.known, former });
  const content = contentOf(folder, { ...head, manifest });
  state.lastLook = undefined;
  const settled: string[] = [];
  const gone = new Set<string>();
  try {
    for (const conflict of shown) {
      const row = cloud.get(conflict.cloudPath ?? conflict.path);
      const localPath = conflict.localPath ?? undefined;
      const disk = localPath === undefined ? undefined : entries.get(localPath);
      const isAsShown =
        entryIdentity(row) === conflict.cloudIdentity &&
        entryIdentity(disk) === conflict.diskIdentity;
      if (!isAsShown) throw new BridgeError("conflict");
      if (choice === "cloud") {
        const target = row?.relPath ?? localPath ?? conflict.path;
        const isMoved = localPath !== undefined && localPath !== target;
        if (row && target !== localPath && entries.has(target)) throw new BridgeError("conflict");
        const place = { ...folder, backups: join(folder.backups, randomUUID()) };
        const staged = row && isFile(row) ? await content.stage(row) : undefined;
        try {
          // Several of them may be in the way of one and the same file.
          if (isMoved && disk && !gone.has(localPath)) {
            changeEntry(place, localPath, { before: disk }, "before");
            gone.add(localPath);
          }
          changeEntry(
            place,
            target,
            {
              ...(!isMoved && disk && { before: disk }),
              ...(row && { after: row }),
              ...(staged !== undefined && { staged }),
            },
            isMoved ? "destination" : "before",
          );
        } finally {
          if (staged !== undefined) rmSync(staged, { force: true });
        }
      }
      const paths = [conflict.basePath, conflict.path, conflict.cloudPath, localPath];
      settled.push(...paths.filter((path) => path != null));
    }
  } finally {
    // What is settled stays so, though a later one isn't.
    if (settled.length > 0) {
      state.agree({ ...agreement, entries: withApplied(agreement.entries, cloud, settled) });
    }
  }
}
