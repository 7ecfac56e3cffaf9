import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { encodeFolderInput, type FolderInput } from "@zundra/protocol/attachments";
import type { CasManifest } from "@zundra/protocol/manifest";
import { sha256 } from "@zundra/system/sha256";
import { BridgeError, type MountGrant } from "../../context.ts";
import { LocalContent } from "./local-content.ts";
import { prepareManifest } from "./prepare-manifest.ts";
import { takeSnapshot } from "./snapshot.ts";

const largestRelayed = 32 * 1024 * 1024;

/** A folder that a chat may read. It is empty of secrets. */
export interface ContextFolder {
  mount: MountGrant;
  workspaceId: string;
  /** Whoever asked removes it. */
  staging: string;
}

export interface StagedObject {
  sha256: string;
  file: string;
  offset: number;
}

export interface PackedFolder {
  manifest: CasManifest;
  objects: StagedObject[];
}

export interface EncodedFolder {
  file: string;
  size: number;
  sha256: string;
}

function look({ mount, staging }: ContextFolder) {
  const snapshot = takeSnapshot({ mount, staging, isContext: true });
  return { ...snapshot, content: new LocalContent(mount, staging, snapshot) };
}

/** Makes a folder ready for the cloud. */
export async function packContext(folder: ContextFolder): Promise<PackedFolder> {
  const { workspaceId, staging } = folder;
  const { entries, content } = look(folder);
  const { document, objects } = await prepareManifest({
    workspaceId,
    baseRevision: null,
    entries,
    previous: undefined,
    content,
    staging,
    storeKey: () => Promise.reject(new BridgeError("context_secret_not_allowed")),
  });
  const staged = Array.from(objects, ([hash, place]): StagedObject => {
    if ("staged" in place) return { sha256: hash, file: place.staged, offset: place.offset };
    return { sha256: hash, file: content.stage(place.entry, place.part), offset: 0 };
  });
  return { manifest: document, objects: staged };
}

/** Puts the files of a folder into one document, for the device on which the chat lives. */
export function encodeContext(folder: ContextFolder): EncodedFolder {
  const { entries, content } = look(folder);
  const files: FolderInput["files"] = [];
  for (const entry of entries.values()) {
    if (entry.tier !== "A" && entry.tier !== "C") continue;
    if (entry.size > largestRelayed) throw new BridgeError("context_file_too_large");
    const data = content.readWhole(entry).toString("base64");
    files.push({ path: entry.relPath, data, sha256: entry.sha256 ?? "" });
  }
  const bytes = encodeFolderInput(files);
  const file = join(folder.staging, `${randomUUID()}.folder`);
  writeFileSync(file, bytes, { flag: "wx", mode: 0o600 });
  return { file, size: bytes.length, sha256: sha256(bytes) };
}
