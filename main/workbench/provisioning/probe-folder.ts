import { rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { inWorkFolder, removeAbandoned } from "./staging.ts";

/** Gives `work` a folder that never outlives the program; what was left by a killed one goes first. */
export async function inProbeFolder<Result>(
  prefix: string,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  await removeAbandoned(tmpdir(), new RegExp(`^${prefix}(\\d+)-\\w+$`));
  return inWorkFolder(join(tmpdir(), prefix), async (folder) => {
    const removeAtExit = () => rmSync(folder, { recursive: true, force: true });
    process.once("exit", removeAtExit);
    try {
      return await work(folder);
    } finally {
      process.off("exit", removeAtExit);
    }
  });
}
