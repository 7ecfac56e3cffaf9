import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** Missing in a script that runs as a text: who starts one that asks for the folder names it last. */
const file: string | undefined = import.meta.url;

/** The folder that holds `package.json` and `resources`, above the sources and the built program alike. */
export const programFolder = file
  ? find(dirname(fileURLToPath(file)))
  : (process.argv.at(-1) ?? "");

function find(folder: string): string {
  const parent = dirname(folder);
  const found = ["package.json", "resources"].every((name) => existsSync(join(folder, name)));
  return found || parent === folder ? folder : find(parent);
}
