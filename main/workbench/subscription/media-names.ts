import { attachmentExtension } from "@zundra/protocol/attachment-types";

/** Without what may stand behind it, such as a character set. */
export function normalizeMime(type: unknown): string {
  const bare = typeof type === "string" ? (type.split(";")[0] ?? "").trim().toLowerCase() : "";
  return bare === "image/jpg" ? "image/jpeg" : bare;
}

/** By which the engine knows what a file is; nothing for a type that it can't take. */
export function extensionForMime(type: string, kind?: string): string | undefined {
  const known = attachmentExtension(type);
  if (known) return known;
  if (type.startsWith("text/")) return ".txt";
  if (type === "application/json") return ".json";
  return type === "" && kind === "document" ? ".pdf" : undefined;
}
