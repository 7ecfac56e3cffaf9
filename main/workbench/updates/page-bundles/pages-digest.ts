import { readFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { mapInSteps } from "@zundra/system/steps";
import type { PageFileSet } from "./archive.ts";

/** One digest for all files of a release, with their names. */
export const digestOfPages = (files: PageFileSet): string =>
  digestOf([...files].map(([path, content]) => [path, sha256(content)]));

/** The same for a folder that holds them and nothing else. Another digest, or a failure, for any other. */
export async function digestOfFolder(folder: string): Promise<string> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => !entry.isDirectory());
  // One after the other, in steps: to read them side by side costs several times as much.
  const digests = await mapInSteps(files, (entry): [string, string] => {
    const path = join(entry.parentPath, entry.name);
    if (!entry.isFile()) throw new Error("Installed UI files differ from the signed release");
    return [relative(folder, path).replaceAll(sep, "/"), sha256(readFileSync(path))];
  });
  return digestOf(digests);
}

const digestOf = (digests: readonly (readonly [path: string, sha256: string])[]) =>
  sha256(
    digests
      .toSorted(([a], [b]) => (a < b ? -1 : 1))
      .map(([path, digest]) => `${digest}  ${path}\n`)
      .join(""),
  );
