import { closeSync, mkdirSync, unlinkSync } from "node:fs";
import { dirname } from "node:path";
import { folderInput } from "@zundra/protocol/attachments";
import { credentialPath, credentialScanner } from "@zundra/protocol/secrets";
import { createHash } from "node:crypto";
import { BridgeError, type MountGrant } from "../context.ts";
import { isGitFolder } from "../served-names.ts";
import { createFile, readRegular, writeAll } from "./file-reads.ts";
import { inRoot } from "./mount-folders.ts";

const MiB = 1024 * 1024;
const documentBytes = 64 * MiB;
const contentBytes = 32 * MiB;

/** Puts the files of a folder that came as one document in the place of the document. */
export function unpackFolder(mount: MountGrant, { name }: { name: string }): void {
  inRoot(mount, () => {
    const { bytes } = readRegular(name, documentBytes);
    const document = folderInput.safeParse(JSON.parse(bytes.toString("utf8")));
    if (!document.success) throw new BridgeError("scope", { cause: document.error });
    unlinkSync(name);
    let total = 0;
    for (const { path, data, sha256 } of document.data.files) {
      const content = Buffer.from(data, "base64");
      total += content.length;
      const isSound =
        total <= contentBytes &&
        !credentialPath(path) &&
        // A repository can name programs, which git would start for whoever looks at the folder.
        !path.split("/").some(isGitFolder) &&
        content.toString("base64") === data &&
        createHash("sha256").update(content).digest("hex") === sha256 &&
        !credentialScanner().push(content);
      if (!isSound) throw new BridgeError("scope");
      writeNew(path, content);
    }
  });
}

function writeNew(path: string, content: Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  try {
    const file = createFile(path);
    try {
      writeAll(file, content);
    } finally {
      closeSync(file);
    }
  } catch (error) {
    const isTwice = (error as NodeJS.ErrnoException).code === "EEXIST";
    throw isTwice ? new BridgeError("scope") : error;
  }
}
