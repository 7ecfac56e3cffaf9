import { rmSync, type Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { nextStep } from "@zundra/system/steps";
import { entriesOf } from "../../files/remove-named.ts";
import type { BlobStore } from "./blob-store.ts";

/**
 * Removes the contents that are meant and that no record names. Gives false when somebody began to work with files
 * meanwhile: then it is to be tried again. Not to be called while a turn runs, which has noted nothing yet.
 */
export async function removeUnnamedContents(
  blobs: BlobStore,
  isMeant: (status: Stats) => boolean,
  removeNamed: (hashes: Set<string>) => Promise<void>,
): Promise<boolean> {
  const { uses } = blobs;
  const hashes = new Set<string>();
  for (const { name: part } of await entriesOf(blobs.folder)) {
    for (const { name } of await entriesOf(join(blobs.folder, part))) {
      if (isMeant(await stat(blobs.blobPath(name)))) hashes.add(name);
    }
  }
  await removeNamed(hashes);
  for (const hash of hashes) {
    await nextStep();
    if (blobs.uses !== uses) return false;
    rmSync(blobs.blobPath(hash), { force: true });
  }
  return true;
}
