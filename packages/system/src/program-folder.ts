import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** The folder that holds `package.json` and `resources`, above the sources and the built program alike. */
export const programFolder = find(dirname(fileURLToPath(import.meta.url)));

function find(folder: string): string {
  const parent = dirname(folder);
  const found = ["package.json", "resources"].every((name) => existsSync(join(folder, name)));
  return found || parent === folder ? folder : find(parent);
}
