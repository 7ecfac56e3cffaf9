import { lstatSync, readdirSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { basename, join, relative, sep } from "node:path";
import { validRelativeLinkTarget } from "@zundra/protocol/paths";
import type { FolderCheck } from "@zundra/protocol/records/device-bridge";
import { BridgeError } from "../../context.ts";
import { mountAdmission } from "../../mount-admission.ts";
import { isDataless } from "../../worker/entry-status.ts";
import { linkTarget } from "../../worker/file-writes.ts";
import { isCacheFolder, isMadeByTool, isTransient } from "./skip-rules.ts";

const MiB = 1024 * 1024;
const largeBytes = 100 * MiB;
/** Somebody waits for the answer. */
const longestMs = 180;

/** Counts what would go to the cloud, as far as that is quickly done. */
export function preflightFolder(folder: string, home = homedir()): FolderCheck {
  const started = performance.now();
  const root = realpathSync.native(folder);
  const admissions = [root, folder].map((path) => mountAdmission(path, home));
  if (admissions.includes("forbidden")) throw new BridgeError("protected_directory");
  const cloudAllowed = !admissions.includes("local-only");
  const check = {
    path: root,
    name: basename(root),
    files: 0,
    bytes: 0,
    partial: false,
    cloudAllowed,
    managed: admissions.includes("managed"),
    largeFiles: [] as string[],
    externalLinks: [] as string[],
  };

  const visit = (place: string, inOuterPackage: boolean): void => {
    process.chdir(place);
    if (isDataless(place, lstatSync(place))) throw new BridgeError("unhydrated_files");
    if (place !== root && isCacheFolder()) return;
    const names = readdirSync(place);
    const inPackage = inOuterPackage || names.includes("package.json");
    const folders: string[] = [];
    for (const name of names) {
      check.partial ||= performance.now() - started > longestMs;
      if (check.partial) return;
      const path = join(place, name);
      const status = lstatSync(path, { throwIfNoEntry: false });
      if (!status || isTransient(name)) continue;
      if (isDataless(path, status)) throw new BridgeError("unhydrated_files");
      const inner = relative(root, path);
      if (status.isSymbolicLink()) {
        const isInside = validRelativeLinkTarget(inner.split(sep).join("/"), linkTarget(path));
        if (!isInside) check.externalLinks.push(inner);
      } else if (status.isFile()) {
        check.files += 1;
        check.bytes += status.size;
        if (status.size > largeBytes) check.largeFiles.push(inner);
      } else if (status.isDirectory() && !isMadeByTool(name, inPackage)) folders.push(path);
    }
    for (const path of folders) if (!check.partial) visitIfOpen(path, inPackage);
  };
  const visitIfOpen = (path: string, inPackage: boolean) => {
    try {
      visit(path, inPackage);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EACCES") throw error;
    }
  };
  if (cloudAllowed) visit(root, false);
  return { ...check, elapsedMs: Math.round(performance.now() - started) } as FolderCheck;
}
