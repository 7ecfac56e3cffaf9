import { lstatSync } from "node:fs";
import { basename } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { credentialPath } from "@zundra/protocol/secrets";
import { MAX_ASSET_BYTES, shareAssetMime } from "@zundra/protocol/sharing";
import { textStart } from "@zundra/protocol/values";
import { readSteadyFile } from "@zundra/system/read-steady-file";

/** Which files a chat may hand out. Asked again right before a file is read. */
export interface ShareAccess {
  isAvailable: (attachment: ChatAttachment) => boolean;
  /** The whole path of a file that the transcript names; nothing where the chat may not reach it. */
  resolveFile: (path: string) => string | undefined;
}

export interface ShareSurroundings extends ShareAccess {
  /** The user's own folder, which texts may name. */
  home: string;
  /** The name with which they log in. */
  account?: string;
}

export interface ShareFile {
  path: string;
  name: string;
  mime: string;
}

export const unavailable = "A selected share file is unavailable.";
const unknownType = "application/octet-stream";

/** The program's own folder may hold what agents made for the user. */
const inOwnFolder = /[\\/]\.zundra(?=[\\/])/gi;
const isSecretPath = (path: string) => credentialPath(path.replace(inOwnFolder, ""));

/** The size of a regular file that isn't empty and not too large; nothing for a link. */
function safeSize(path: string): number | undefined {
  try {
    const status = lstatSync(path);
    const isShareable = status.isFile() && status.size > 0 && status.size <= MAX_ASSET_BYTES;
    return isShareable ? status.size : undefined;
  } catch {
    return undefined;
  }
}

/** A file that the transcript names, if it may be shared. */
export function namedFile({ resolveFile }: ShareAccess, written: string): ShareFile | undefined {
  const path = written.trim() ? resolveFile(written.trim()) : undefined;
  if (!path || isSecretPath(path)) return undefined;
  const name = basename(path);
  const mime = shareAssetMime(name);
  return mime === unknownType || safeSize(path) === undefined ? undefined : { path, name, mime };
}

/** A file that the user attached. Its copy lies among the program's own files. */
export function attachedFile(
  { isAvailable }: ShareAccess,
  attachment: ChatAttachment,
): ShareFile | undefined {
  const { kind, path } = attachment;
  const name = textStart(basename(attachment.name.replaceAll("\\", "/")), 200);
  const isShareable = kind !== "folder" && name && !credentialPath(name) && isAvailable(attachment);
  if (!isShareable || safeSize(path) === undefined) return undefined;
  return { path, name, mime: shareAssetMime(name) };
}

/** Reads a file that was offered, as long as it is what it was. */
export async function readShareFile(path: string, isAllowed: () => boolean): Promise<Buffer> {
  try {
    return await readSteadyFile(path, {
      maximumBytes: MAX_ASSET_BYTES,
      allowed() {
        if (safeSize(path) === undefined || !isAllowed()) throw new Error(unavailable);
        return path;
      },
    });
  } catch (error) {
    // The system's own words would name the path.
    throw new Error(unavailable, { cause: error });
  }
}
