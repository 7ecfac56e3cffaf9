import { isAbsolutePath, isDevicePath } from "@zundra/protocol/paths";
import { normalizeWorkspacePath } from "../../workspace/facts/paths/workspace-paths.ts";
import type { CloudAccount } from "../facade-context.ts";

/**
 * How everybody knows a file of the chat's folder. Agents call it by its place on the computer where they worked, which
 * means nothing anywhere else.
 */
export async function pathInChat(
  { client }: CloudAccount,
  chatId: string,
  path: string,
): Promise<string> {
  if (!isAbsolutePath(path)) return path;
  const { chat } = await client.documents.get(chatId);
  const plain = normalizeWorkspacePath(path);
  const folder = isDevicePath(chat.cwd) ? `${normalizeWorkspacePath(chat.cwd)}/` : undefined;
  if (folder && plain.startsWith(folder)) return plain.slice(folder.length);
  return plain && !isAbsolutePath(plain) ? plain : path;
}
