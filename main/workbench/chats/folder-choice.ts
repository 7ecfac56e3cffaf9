import { realpathSync, statSync } from "node:fs";
import { isAbsolute } from "node:path";
import { UserError } from "@zundra/protocol/user-error";

/** The real path of an existing folder, or a refusal. */
export function existingFolder(path: unknown): string {
  try {
    if (typeof path === "string" && isAbsolute(path)) {
      const folder = realpathSync(path);
      if (statSync(folder).isDirectory()) return folder;
    }
  } catch {
    // Not there, or not to be looked at.
  }
  throw new UserError("error.folderMissing");
}
