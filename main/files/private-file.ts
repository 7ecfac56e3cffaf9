import { dirname } from "node:path";
import { secureRuntimeDirectory } from "@zundra/system/private-folders";
import { makeParentFolders, type ReplaceOptions, replaceFile } from "@zundra/system/replace-file";

/**
 * Replaces a file that only its owner may read, such as credentials, in a folder that only its owner
 * can reach. After any failure the old file is still there.
 */
export function writePrivateFile(
  path: string,
  contents: string,
  options: Pick<ReplaceOptions, "beforeReplace"> = {},
): void {
  makeParentFolders(path);
  secureRuntimeDirectory(dirname(path));
  replaceFile(path, contents, { ...options, temporaryPath: `${path}.tmp` });
}
