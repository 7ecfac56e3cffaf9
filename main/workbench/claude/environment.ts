import { delimiter, dirname, join } from "node:path";
import { type Environment, sanitizeChildNetworkEnv } from "../../network/child-network-env.ts";
import { agentChildEnvironment } from "../agent-environment.ts";
import type { ClaudeFolders } from "./engine-home.ts";
import type { ClaudeTool } from "./installation.ts";

/** Who answers the tool's requests for models, where it isn't the maker with the signed-in account. */
export interface ModelService {
  address: string;
  token?: string;
}

export interface ClaudeEnvironmentOptions {
  tool: ClaudeTool;
  folders: ClaudeFolders;
  /** Variables through which the tool reaches the network. */
  network?: Environment | undefined;
  service?: ModelService | undefined;
}

/** What the user may have set for Claude Code on this computer, whoever pays for it. */
const kept = new Set(["CLAUDE_CODE_GIT_BASH_PATH", "CLAUDE_CODE_SHELL"]);

/** Accounts, keys, models, or the settings of another Claude Code that this program runs in. */
const isForeign = (name: string) =>
  /^(?:ANTHROPIC_|CLAUDE)/i.test(name) && !kept.has(name.toUpperCase());

const settings = {
  DISABLE_AUTOUPDATER: "1",
  CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
  CLAUDE_CODE_ATTRIBUTION_HEADER: "0",
  // Then it says when it has nothing more to do.
  CLAUDE_CODE_SDK_READS_SESSION_STATE: "1",
  // A turn is over when its answer is there: nothing is promised for later, and helpers are waited for.
  CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: "1",
  // Else "@/some/file" in a text, also in a foreign one, is read without a question.
  CLAUDE_CODE_DISABLE_FILE_MENTIONS: "1",
  // Else each session begins with `git status`, which runs the filters that the folder's settings name.
  CLAUDE_CODE_DISABLE_GIT_INSTRUCTIONS: "1",
  // Nobody could see or delete what it remembers of one chat for another.
  CLAUDE_CODE_DISABLE_AUTO_MEMORY: "1",
  // Plans for all models, in the form that a transcript can show.
  CLAUDE_CODE_ENABLE_TODO_TOOLS: "1",
  CLAUDE_CODE_ENABLE_TASKS: "0",
  // A tool server that doesn't answer holds nobody up. One that is only slow joins the turn later.
  CLAUDE_CODE_MCP_STARTUP_WAIT_MS: "3000",
  MCP_TIMEOUT: "10000",
};

/**
 * The whole environment of a Claude Code, whatever it is started for: it finds only its own home, and nobody
 * pays for it but the account or key that is meant.
 */
export async function claudeEnvironment({
  tool,
  folders: { config, user },
  network = {},
  service,
}: ClaudeEnvironmentOptions): Promise<Environment> {
  const env = agentChildEnvironment(network);
  for (const name of Object.keys(env)) if (isForeign(name)) delete env[name];
  await sanitizeChildNetworkEnv(env);
  const direct = [env.NO_PROXY, env.no_proxy, "127.0.0.1", "localhost", "::1"];
  const withoutProxy = [...new Set(direct)].filter(Boolean).join(",");
  return {
    ...env,
    PATH: [dirname(tool.launcher), env.PATH ?? process.env.PATH].filter(Boolean).join(delimiter),
    HOME: user,
    USERPROFILE: user,
    APPDATA: join(user, "AppData", "Roaming"),
    LOCALAPPDATA: join(user, "AppData", "Local"),
    CLAUDE_CONFIG_DIR: config,
    ...settings,
    ...(service && { ANTHROPIC_BASE_URL: service.address }),
    ...(service?.token && {
      ANTHROPIC_AUTH_TOKEN: service.token,
      ANTHROPIC_API_KEY: service.token,
    }),
    NO_PROXY: withoutProxy,
    no_proxy: withoutProxy,
  };
}
