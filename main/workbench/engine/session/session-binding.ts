import { join } from "node:path";
import { privateJson, writePrivateJson } from "../home/private-files.ts";

const pathId = /^[\w-]{1,128}$/;

/** Whether the text can name a chat, a turn or a session: such names become names of folders. */
export const isPathId = (value: unknown): value is string =>
  typeof value === "string" && pathId.test(value);

const fileOf = (home: string) => join(home, ".zundra-session.json");

/** The engine's session that belongs to a private home; nothing while it has none. */
export function boundSession(home: string, cwd: string): string | undefined {
  const binding = privateJson(fileOf(home));
  if (!binding) return undefined;
  const { format, cwd: folder, sessionId } = binding;
  if (format !== 1 || folder !== cwd || !isPathId(sessionId)) {
    throw new Error("Zundra's private session binding is invalid or refers to another workspace.");
  }
  return sessionId;
}

export const bindSession = (home: string, cwd: string, sessionId: string): Promise<void> =>
  writePrivateJson(fileOf(home), { format: 1, cwd, sessionId });
