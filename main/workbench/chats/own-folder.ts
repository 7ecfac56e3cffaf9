import { readdir } from "node:fs/promises";
import { dirname } from "node:path";
import type { ChatSummary } from "@zundra/protocol/records/chat";
import { isWithin } from "../../files/inside.ts";

/** The folder that was made for the chat; nothing where others need it, too. */
export function ownFolderOf(
  chat: ChatSummary,
  { workspaces, chats, projects }: OwnFolderSurroundings,
): string | undefined {
  const { cwd } = chat;
  if (chat.scope !== "scratch" || cwd === undefined || dirname(cwd) !== workspaces)
    return undefined;
  const isNeeded = (folder: string | undefined) => folder !== undefined && isWithin(cwd, folder);
  const isOthers =
    projects.some((project) => isNeeded(project.cwd)) ||
    chats.some(
      (other) =>
        other.id !== chat.id && [other.cwd, ...(other.additionalDirectories ?? [])].some(isNeeded),
    );
  return isOthers ? undefined : cwd;
}

interface OwnFolderSurroundings {
  /** Where such folders are made. */
  workspaces: string;
  chats: readonly ChatSummary[];
  projects: readonly { cwd: string }[];
}

/** Also those that a list of the folder would leave out. */
export async function countFiles(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => !entry.isDirectory()).length;
}
