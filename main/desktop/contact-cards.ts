import { join } from "node:path";
import { textStart } from "@zundra/protocol/values";
import { writePrivateFile } from "../files/private-file.ts";

/** Writes a contact card to where the system's address book can open it. Gives its path. */
export function writeContactCard(folder: string, name: string, card: string): string {
  const path = join(folder, `${fileNameOf(name)}.vcf`);
  writePrivateFile(path, card);
  return path;
}

function fileNameOf(name: string): string {
  const allowed = name.replaceAll(/[\\/\0<>:"|?*]/g, "_");
  return textStart(allowed.replace(/\.vcf$/i, "").trim(), 80) || "Assistant";
}
