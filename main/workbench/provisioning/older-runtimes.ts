import { readdir, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { runningPrograms } from "@zundra/system/running-programs";
import { isInside } from "../../files/inside.ts";

/**
 * Removes an agent's earlier versions beside the present one. Until that has been here for some time, the user may go
 * back to an earlier version of the program, and with it to theirs.
 */
export async function removeOlderRuntimes(
  present: string,
  isOlder: RegExp,
  before: number,
): Promise<void> {
  const { mtimeMs } = await stat(present).catch(() => ({ mtimeMs: Infinity }));
  if (mtimeMs >= before) return;
  const root = dirname(present);
  const older = (await readdir(root)).filter(
    (name) => isOlder.test(name) && name !== basename(present),
  );
  if (older.length === 0) return;
  const programs = await runningPrograms();
  for (const folder of older.map((name) => join(root, name))) {
    const isRunning = programs.some(({ path }) => isInside(folder, path));
    if (!isRunning) await rm(folder, { recursive: true, force: true });
  }
}
