import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync } from "node:fs";
import { writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { programFolder } from "@zundra/system/program-folder";

/** A folder of its own with these files. */
export function folderWith(files: Readonly<Record<string, string>>, name = "project"): string {
  const folder = join(realpathSync(mkdtempSync(join(tmpdir(), "zundra-preview-"))), name);
  addFiles(folder, files);
  return folder;
}

export function addFiles(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [path, text] of Object.entries(files)) {
    const file = join(folder, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
}

/** Installs the packages with all that they need, as they are here: a project may use nothing outside its folder. */
export function install(folder: string, ...names: string[]): void {
  for (const name of names) {
    const [from, to] = [programFolder, folder].map((root) => join(root, "node_modules", name));
    if (!from || !to || existsSync(to) || !existsSync(from)) continue;
    cpSync(from, to, { recursive: true });
    const description = readFileSync(join(from, "package.json"), "utf8");
    const needed = JSON.parse(description) as Record<string, Record<string, string> | undefined>;
    const { dependencies, optionalDependencies } = needed;
    install(folder, ...Object.keys({ ...dependencies, ...optionalDependencies }));
  }
}

export const vitePackage = JSON.stringify({
  name: "lanterns",
  private: true,
  type: "module",
  devDependencies: { vite: "*" },
});
