import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";

export const codexHome = () => process.env.CODEX_HOME || join(homedir(), ".codex");

/** Whether the user's own Codex tool is signed in. What proves it is not handed out. */
export function readChatGPTAuth(path = join(codexHome(), "auth.json")): boolean {
  try {
    const auth: unknown = JSON.parse(readFileSync(path, "utf8"));
    return isRecord(auth) && Boolean(auth.tokens || auth.OPENAI_API_KEY);
  } catch {
    return false;
  }
}
