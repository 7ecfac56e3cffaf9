import { randomUUID } from "node:crypto";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";

/**
 * Lays files down where the browser reads them itself, which takes a tenth of the time of any message. They
 * lie in its profile: some browsers may read nowhere else.
 */
export class LentFiles {
  readonly #folder: string;

  constructor(profileFolder: string) {
    this.#folder = join(profileFolder, "lent-files");
  }

  /** Must come first. Removes what a program left that was killed. */
  async open(): Promise<void> {
    await rm(this.#folder, { recursive: true, force: true });
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
  }

  /** The files are there until `use` is done. */
  async lend(
    files: readonly Uint8Array[],
    use: (paths: readonly string[]) => Promise<unknown>,
  ): Promise<void> {
    const paths = files.map(() => join(this.#folder, randomUUID()));
    try {
      for (const [at, path] of paths.entries()) {
        await writeFile(path, files[at] ?? "", { mode: 0o600, flag: "wx" });
      }
      await use(paths);
    } finally {
      // What can't be removed now goes at the next start.
      await Promise.allSettled(paths.map((path) => rm(path, { force: true })));
    }
  }
}
