import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { legacyZundra } from "@zundra/protocol/engine-identity";
import { isRecord } from "@zundra/protocol/values";
import { withEnvironment, withoutMembers } from "./json-settings.ts";
import type { SettingsChange } from "./own-settings.ts";
import { changeOf, readSettings } from "./settings-file.ts";
import type { SurfaceSetup, SurfaceState } from "./surface-setup.ts";

/** What Claude Code's user has set for it. */
const claudeSettingsPath = () =>
  join(process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude"), "settings.json");

/** Where an organisation sets it for all users of a computer. */
const managedSettingsPath =
  {
    darwin: "/Library/Application Support/ClaudeCode/managed-settings.json",
    win32: "C:\\Program Files\\ClaudeCode\\managed-settings.json",
  }[process.platform as string] ?? "/etc/claude-code/managed-settings.json";

/** With any of these, somebody has already decided where its models come from. */
const choices = [
  "ANTHROPIC_BASE_URL",
  "ANTHROPIC_AUTH_TOKEN",
  "CLAUDE_CODE_USE_BEDROCK",
  "CLAUDE_CODE_USE_VERTEX",
  "CLAUDE_CODE_USE_FOUNDRY",
];

export const claudeSetup: SurfaceSetup = {
  status(gatewayUrl): SurfaceState {
    if (decides(textOf(() => readFileSync(managedSettingsPath, "utf8")))) {
      return { state: "external", detail: "Managed by your organization" };
    }
    const path = claudeSettingsPath();
    const text = textOf(() => readSettings(path)) ?? "";
    if (decides(withoutLeft(text, gatewayUrl))) return { state: "external" };
    return { state: existsSync(`${path}${legacyZundra.stateSuffix}`) ? "owned" : "inactive" };
  },
  changes({ gatewayUrl, token }): SettingsChange[] {
    return [
      changeOf(
        claudeSettingsPath(),
        (text) => {
          const { after, members } = withEnvironment(text, {
            ANTHROPIC_BASE_URL: gatewayUrl,
            ANTHROPIC_AUTH_TOKEN: token,
            // Otherwise most tools hide behind a search whose results only the maker's own models can read.
            ENABLE_TOOL_SEARCH: "false",
            ...pastProxies(text),
          });
          return { after, own: { form: "json", members } };
        },
        (text) => withoutLeft(text, gatewayUrl),
      ),
    ];
  },
};

/** Takes out what leads to our gateway, which may have another token by now. */
function withoutLeft(text: string, gatewayUrl: string | undefined): string {
  const { ANTHROPIC_BASE_URL: url, ANTHROPIC_AUTH_TOKEN: token = "" } = environmentIn(text);
  if (url === undefined || url !== gatewayUrl) return text;
  return withoutMembers(text, [
    { name: "ANTHROPIC_BASE_URL", value: url },
    { name: "ANTHROPIC_AUTH_TOKEN", value: token },
    { name: "ENABLE_TOOL_SEARCH", value: "false" },
    { name: "env", value: {} },
  ]);
}

/** Behind a proxy, the tool would look for this computer there. */
function pastProxies(settings: string): Record<string, string> {
  const env = { ...process.env, ...environmentIn(settings) };
  const proxies = [env.HTTP_PROXY, env.http_proxy, env.HTTPS_PROXY, env.https_proxy];
  if (!proxies.some(Boolean)) return {};
  const direct = [env.NO_PROXY, env.no_proxy, "127.0.0.1"].filter(Boolean).join(",");
  return { NO_PROXY: direct, no_proxy: direct };
}

function textOf(read: () => string | null): string | undefined {
  try {
    return read() ?? undefined;
  } catch {
    return undefined;
  }
}

const decides = (settings: string | undefined): boolean => {
  const env = environmentIn(settings);
  return choices.some((name) => Boolean(env[name]));
};

/** Nothing for a damaged file; whoever wants to change it hears of that. */
function environmentIn(text = "{}"): Record<string, string | undefined> {
  try {
    const settings: unknown = JSON.parse(text);
    const env = isRecord(settings) && isRecord(settings.env) ? settings.env : {};
    return env as Record<string, string | undefined>;
  } catch {
    return {};
  }
}
