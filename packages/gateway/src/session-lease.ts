import { existsSync, realpathSync, renameSync, rmSync, statSync } from "node:fs";
import { readCheckedFile } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import * as z from "zod/mini";

const maximumBytes = 64 * 1024 * 1024;

const journalSchema = z.object({
  format: z.literal(1),
  /** Settings files of outside apps, and what each held; null for one that was not there. */
  files: z.array(z.object({ path: z.string(), before: z.nullable(z.string()) })),
});

/**
 * The hold on outside apps' settings while they are pointed at the program. Its journal outlives a
 * run that dies, so that the next one can put the settings back.
 */
export class SessionLease {
  readonly path: string;

  constructor(journal: string) {
    this.path = journal;
  }

  /** Puts back what an earlier run has left changed. */
  async recoverIfStale(): Promise<void> {
    await this.restore();
  }

  /** Puts all settings back. After a failure the journal stays, and another try begins anew. */
  async restore(): Promise<void> {
    if (!existsSync(this.path)) return;
    for (const { path, before } of this.#read().files) putBack(path, before);
    rmSync(this.path, { force: true });
  }

  #read(): z.infer<typeof journalSchema> {
    try {
      const { bytes } = readCheckedFile(this.path, { maximumBytes, ownerOnly: true });
      return journalSchema.parse(JSON.parse(bytes.toString()));
    } catch (cause) {
      // Put aside, since it would stand in the way of every later restoration.
      const kept = `${this.path}.preserved-${Date.now()}`;
      renameSync(this.path, kept);
      throw new Error(
        `Settings of outside apps weren’t restored: their record can’t be read. It was kept as ${kept}.`,
        { cause },
      );
    }
  }
}

function putBack(path: string, before: string | null): void {
  if (before === null) return rmSync(path, { force: true });
  // Many keep such files elsewhere and link to them.
  const file = existsSync(path) ? realpathSync(path) : path;
  const mode = existsSync(file) ? statSync(file).mode & 0o777 : 0o600;
  return replaceFile(file, before, { mode });
}
