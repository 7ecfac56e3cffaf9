import { isPortablePath } from "@zundra/protocol/paths";
import type { SecretKind } from "@zundra/protocol/secrets";
import { BridgeError } from "./context.ts";
import { classifySecretFile } from "./secret-names.ts";

const namesIn = (text: string): ReadonlySet<string> => new Set(text.split(" "));

/** What tools make for themselves. */
const madeByTools = namesIn(
  ".worktrees node_modules .next .turbo __pycache__ .venv venv .cache .gradle .parcel-cache " +
    ".svelte-kit Pods DerivedData .DS_Store",
);
/** Keys, sessions and a repository's inside. Many disks find them under any letter case. */
const neverServed = namesIn(
  ".git .ssh .aws .gnupg .codex .claude .zundra .gemini credentials.json replay.json",
);
/** Names that the file worker gives to what it is just replacing. */
export const reservedPrefix = ".zundra-";

/** Characters that macOS doesn't see in a name. */
const unseen = /[\u200C-\u200F\u202A-\u202E\u206A-\u206F\uFEFF]/g;

/** Whether some system takes the name for that of a repository's inside. */
export function isGitFolder(name: string): boolean {
  return /^(?:\.git|git~\d+)$/i.test(name.replace(unseen, ""));
}

/** Names that are neither served nor looked into, wherever they stand in a path. */
export function isExcludedName(name: string): boolean {
  if (madeByTools.has(name)) return true;
  const lowerCase = name.toLowerCase();
  return neverServed.has(lowerCase) || lowerCase.startsWith(reservedPrefix) || isGitFolder(name);
}

/** The path in one spelling of its letters, and the secret that it is. Nothing for one that is never served. */
export function scanPortable(
  path: string,
): { normalized: string; secretKind?: SecretKind | undefined } | undefined {
  const normalized = path.normalize("NFC");
  if (!isPortablePath(normalized)) return undefined;
  const segments = normalized.split("/");
  const name = segments.pop() ?? "";
  if (segments.some((folder) => isExcludedName(folder) || classifySecretFile(folder))) {
    return undefined;
  }
  return isExcludedName(name) ? undefined : { normalized, secretKind: classifySecretFile(name) };
}

/** The path in one spelling. Fails with "scope" for one that requests may not name. */
export function portable(path: string): string {
  const known = scanPortable(path);
  if (!known || known.secretKind) throw new BridgeError("scope");
  return known.normalized;
}

/** Whether a change there may matter to the cloud; `path` has the system's own separators. */
export function watchable(path: string): boolean {
  return (
    scanPortable(process.platform === "win32" ? path.replaceAll("\\", "/") : path) !== undefined
  );
}
