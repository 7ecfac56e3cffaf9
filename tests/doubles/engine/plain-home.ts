import { createHash } from "node:crypto";
import { mkdirSync, realpathSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import type { EngineDouble } from "./engine-double.ts";

export type Permission = "ask" | "edit" | "full";

export interface Rules {
  allow?: string[];
  ask?: string[];
  deny?: string[];
}

export interface PlainHome {
  home: string;
  /** What the hooks answer to an event from now on. */
  answerHook: (event: string, answer: object) => void;
}

const events = ["PreInvocation", "PostInvocation", "PreToolUse", "PostToolUse"];

/** A home as the engine wants to find it, made by hand. Its hooks allow everything. */
export function plainHome(
  { version }: EngineDouble,
  root: string,
  folder: string,
  permission: Permission = "ask",
  permissions: Rules = {},
): PlainHome {
  const digest = createHash("sha256").update(realpathSync(folder)).digest("hex");
  const home = join(realpathSync(root), "acp", version, "chat-1", digest);
  const folders = ["tmp", ".gemini/antigravity-cli/skills", ".gemini/config/skills"];
  for (const name of folders) mkdirSync(join(home, name), { recursive: true, mode: 0o700 });
  const isFull = permission === "full";
  const settings = {
    modelProvider: "gemini",
    historySize: 0,
    agentMode: permission === "edit" ? "accept-edits" : "",
    toolPermission: isFull ? "always-proceed" : "request-review",
    artifactReviewPolicy: isFull ? "always-proceed" : "asks-for-review",
    allowNonWorkspaceAccess: isFull,
    enableTerminalSandbox: !isFull,
    showTips: false,
    enableTelemetry: false,
    notifications: false,
    useG1Credits: false,
    permissions: { deny: isFull ? [] : ["unsandboxed(*)"], ...permissions },
  };
  writeFileSync(join(home, ".gemini/antigravity-cli/settings.json"), JSON.stringify(settings));
  const client = join(home, ".zundra-hook-0123456789abcdef.sh");
  writeFileSync(client, 'cat > /dev/null; cat "$0.$1" 2> /dev/null || echo "{}"\n');
  writeFileSync(join(home, ".gemini/config/hooks.json"), JSON.stringify(hooks(client)));
  return {
    home,
    answerHook: (event, answer) => writeFileSync(`${client}.${event}`, JSON.stringify(answer)),
  };
}

function hooks(client: string): object {
  const own = [...events, "Stop"].map((event) => {
    const handler = { type: "command", timeout: 60, command: `/bin/sh '${client}' ${event}` };
    return [event, [event.includes("ToolUse") ? { matcher: "*", hooks: [handler] } : handler]];
  });
  return { "zundra-session-lifecycle": { enabled: true, ...Object.fromEntries(own) } };
}

export function plainEnvironment(
  { executable }: EngineDouble,
  home: string,
  model: { url: string; key: string },
): Record<string, string> {
  const gemini = join(home, ".gemini");
  return {
    PATH: [dirname(executable), "/usr/bin", "/bin"].join(delimiter),
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, "AppData/Roaming"),
    LOCALAPPDATA: join(home, "AppData/Local"),
    TMPDIR: join(home, "tmp"),
    TMP: join(home, "tmp"),
    TEMP: join(home, "tmp"),
    XDG_CONFIG_HOME: join(home, ".config"),
    XDG_DATA_HOME: join(home, ".local/share"),
    XDG_CACHE_HOME: join(home, ".cache"),
    ANTIGRAVITY_GEMINI_DIR: gemini,
    ANTIGRAVITY_APP_DATA_DIR: join(gemini, "antigravity-cli"),
    AGY_CLI_DISABLE_AUTO_UPDATE: "true",
    NO_PROXY: "127.0.0.1,localhost",
    no_proxy: "127.0.0.1,localhost",
    GEMINI_API_KEY: model.key,
    GOOGLE_GEMINI_BASE_URL: model.url,
  };
}
