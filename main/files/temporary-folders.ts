import { readdir, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Names of folders that the program makes for a moment. */
const names =
  /^zundra-(?:cloud-export|core-probe|core-startup|schedule-prompt|sub[a-z]+|update-probe|update-run|version)-/;

/** Removes those that a killed program has left, untouched since `before`. */
export async function removeTemporaryFolders(before: number): Promise<void> {
  for (const name of (await readdir(tmpdir())).filter((entry) => names.test(entry))) {
    const path = join(tmpdir(), name);
    const status = await stat(path).catch(() => undefined);
    if (status && status.mtimeMs < before) await rm(path, { recursive: true, force: true });
  }
}
