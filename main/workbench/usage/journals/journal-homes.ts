import { existsSync } from "node:fs";
import { join } from "node:path";
import { legacyZundra } from "@zundra/protocol/engine-identity";
import type { JournalAgent } from "./journal-cursor.ts";

export type JournalHomes = Readonly<Record<JournalAgent, readonly string[]>>;

/** Where the user's own agent tools keep their journals. The program's own copies of them have other homes. */
export function journalHomes(userHome: string, env: NodeJS.ProcessEnv): JournalHomes {
  const homeOf = (usual: string, chosen: string | undefined, folders: readonly string[]) => {
    const home = join(userHome, usual);
    const isUsed = chosen && folders.some((folder) => existsSync(join(chosen, folder)));
    return [chosen && (isUsed || !existsSync(home)) ? chosen : home];
  };
  return {
    codex: homeOf(".codex", env.CODEX_HOME, ["sessions", "archived_sessions"]),
    claude: homeOf(".claude", env.CLAUDE_CONFIG_DIR, ["projects"]),
    antigravity: [legacyZundra.agent, `${legacyZundra.agent}-cli`].map((name) =>
      join(userHome, ".gemini", name),
    ),
  };
}
