import { randomBytes } from "node:crypto";
import { lstatSync, mkdirSync } from "node:fs";
import { join } from "node:path";

const attempts = 16;

export interface ChatWorkspaceOptions {
  chatId?: string;
  date?: Date;
  /** Gives the end of the name when there is no chat id. */
  randomSuffix?: () => string;
}

/** Makes the folder for the files of a chat without a folder of the user's. An existing one is never used. */
export function createChatWorkspace(root: string, options: ChatWorkspaceOptions = {}): string {
  const {
    chatId,
    date = new Date(),
    randomSuffix = () => randomBytes(3).toString("hex"),
  } = options;
  const digits = chatId?.replaceAll("-", "");
  if (digits !== undefined && !/^[0-9a-f]{32}$/.test(digits)) {
    throw new Error("Invalid chat identity.");
  }
  prepareRoot(root);
  const day = localDay(date);
  for (let attempt = 0; attempt < attempts; attempt += 1) {
    const suffix = digits?.slice(0, 6 + 2 * attempt) ?? randomSuffix();
    if (!/^[0-9a-f]{6,32}$/.test(suffix)) throw new Error("Invalid chat folder identity.");
    const folder = join(root, `${day}-${suffix}`);
    if (makeFolder(folder)) return folder;
  }
  throw new Error(
    "Could not allocate a new chat files directory without replacing existing files.",
  );
}

function prepareRoot(root: string): void {
  const redirected =
    "The chat files directory was redirected; its current contents were preserved.";
  const existing = lstatSync(root, { throwIfNoEntry: false });
  if (existing && !existing.isDirectory()) throw new Error(redirected);
  mkdirSync(root, { recursive: true, mode: 0o700 });
}

/** Whether the folder is new. */
function makeFolder(path: string): boolean {
  try {
    mkdirSync(path, { mode: 0o700 });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

function localDay(date: Date): string {
  return [
    String(date.getFullYear()).padStart(4, "0"),
    String(date.getMonth() + 1).padStart(2, "0"),
    String(date.getDate()).padStart(2, "0"),
  ].join("-");
}
