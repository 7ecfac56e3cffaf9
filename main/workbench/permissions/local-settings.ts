import { join } from "node:path";
import type { LocalSettings, PermissionRules } from "@zundra/protocol/records/extensions";
import { readCheckedFile, UnsafeFileError } from "@zundra/system/read-file";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { validateZundraPermissions } from "./permission-rules.ts";

const format = 1;
const maximumBytes = 1_500_000;
const unusable = "Zundra local settings were redirected or exceed their limit.";

/**
 * The user's permission rules, in a file that the user may edit too. A save counts only for the
 * revision that its page has read, and a file that can't be understood is left as it is.
 */
export class ZundraLocalSettings {
  readonly path: string;

  constructor(root: string) {
    this.path = join(root, "zundra-local-settings.json");
  }

  read(): LocalSettings {
    const text = this.#readText();
    if (text === undefined) return { permissions: validateZundraPermissions({}) };
    const saved = JSON.parse(text) as { format?: unknown; permissions?: unknown } | null;
    if (saved?.format !== format) {
      throw new Error("Zundra local settings use an unknown format.");
    }
    return {
      permissions: validateZundraPermissions(saved.permissions),
      revision: sha256(text),
    };
  }

  save(permissions: PermissionRules, revision: string | null | undefined): LocalSettings {
    const checkUnchanged = (message: string) => {
      if (this.read().revision !== (revision ?? undefined)) throw new Error(message);
    };
    checkUnchanged("Local settings changed. Reload before saving.");
    const text = JSON.stringify({ format, permissions: validateZundraPermissions(permissions) });
    if (Buffer.byteLength(text) > maximumBytes) throw new Error(unusable);
    makeParentFolders(this.path);
    replaceFile(this.path, text, {
      beforeReplace: () => checkUnchanged("Local settings changed while saving."),
    });
    return this.read();
  }

  #readText(): string | undefined {
    try {
      return readCheckedFile(this.path, { maximumBytes, singleLink: true }).bytes.toString();
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
      if (!(error instanceof UnsafeFileError)) throw error;
      throw new Error(unusable, { cause: error });
    }
  }
}
