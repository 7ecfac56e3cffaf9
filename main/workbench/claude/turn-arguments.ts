import { randomUUID } from "node:crypto";
import { lstatSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { resolveNativeAutoEffort, resolveZundraAutoRoute } from "@zundra/gateway/model-routing";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord } from "@zundra/protocol/values";
import { atomicJson, replaceFile } from "@zundra/system/replace-file";
import type { Environment } from "../../network/child-network-env.ts";
import type { RuntimeTurnInput } from "../contracts/runtime-contract.ts";
import type { ClaudeFolders } from "./engine-home.ts";
import { skillPlugin } from "./skill-plugin.ts";
import { systemPrompt } from "./system-prompt.ts";
import { toolServersFile } from "./tool-servers.ts";

/** Tools that promise what would end with the turn. The last two would also change the repository unasked. */
const withheldTools = [
  "CronCreate",
  "CronDelete",
  "CronList",
  "ScheduleWakeup",
  "Monitor",
  "EnterWorktree",
  "ExitWorktree",
];

const longestStartMs = 120_000;

/** Gemini's, which the tool doesn't know. In tokens. */
const geminiWindow = { total: "1048576", compactAt: "800000" };

/** A session to go on with, or the name of a new one. */
export interface ClaudeSession {
  id: string;
  isNew: boolean;
}

export interface TurnFiles {
  /** Which tool servers the turn has, with their secrets. */
  toolServers: string;
  skillPlugin: string | undefined;
}

/** Writes what the tool reads when it starts. Fails with a sentence, and then nothing is left. */
export function writeTurnFiles(input: RuntimeTurnInput, folders: ClaudeFolders): TurnFiles {
  const servers = toolServersFile(input.mcpServers);
  // The skills of chats here must not change while a chat of the cloud has others.
  const place = input.host ? join(folders.root, "cloud") : folders.root;
  const plugin = skillPlugin(place, input.skills);
  removeAbandoned(folders.config);
  const toolServers = join(folders.config, `mcp-${randomUUID()}.json`);
  replaceFile(toolServers, servers);
  return { toolServers, skillPlugin: plugin };
}

/** A program that was killed while a tool started has left its file, with keys. */
function removeAbandoned(folder: string): void {
  for (const name of readdirSync(folder).filter((name) => /^mcp-.*\.json$/.test(name))) {
    const path = join(folder, name);
    const writtenAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (Date.now() - writtenAt > longestStartMs) rmSync(path, { force: true });
  }
}

/** The arguments of everything that speaks with a model, before those of its own. */
export const modelArguments = (
  model: string,
  effort: string,
  folders: ClaudeFolders,
  isNative: boolean,
) => [
  "--print",
  "--output-format=stream-json",
  "--verbose",
  "--include-partial-messages",
  // Neither the folder's nor anybody else's settings, hooks and servers.
  "--setting-sources=",
  `--model=${model}`,
  `--effort=${effort === "minimal" ? "low" : effort}`,
  settingsArgument(folders, isNative),
];

export function turnArguments(
  input: RuntimeTurnInput,
  session: ClaudeSession,
  folders: ClaudeFolders,
  files: TurnFiles,
  instructions?: string,
): string[] {
  const { model, nativeAccount, permission, extraDirs } = input;
  const mode = mayOnlyLook(input) ? "manual" : permissionModes[permission];
  return [
    ...modelArguments(model, effortFor(input), folders, nativeAccount),
    "--input-format=stream-json",
    "--permission-prompt-tool=stdio",
    `--permission-mode=${mode}`,
    ...(mode === "bypassPermissions" ? ["--dangerously-skip-permissions"] : []),
    `--append-system-prompt=${systemPrompt(instructions)}`,
    `--disallowedTools=${withheldTools.join(",")}`,
    `--${session.isNew ? "session-id" : "resume"}=${session.id}`,
    ...extraDirs.map((folder) => `--add-dir=${folder}`),
    ...(files.skillPlugin === undefined ? [] : [`--plugin-dir=${files.skillPlugin}`]),
    "--strict-mcp-config",
    `--mcp-config=${files.toolServers}`,
  ];
}

/** The tool refuses to work so for the system's administrator, and says it only where nobody looks. */
export function checkFullAccess(input: RuntimeTurnInput, env: Environment): void {
  if (!hasFullAccess(input) || process.getuid?.() !== 0 || env.IS_SANDBOX) return;
  throw new UserError("local.claude.administrator");
}

const permissionModes = { full: "bypassPermissions", edit: "acceptEdits", ask: "manual" } as const;

/** Whether the turn may change nothing. */
export const mayOnlyLook = ({ executionMode, readOnly }: RuntimeTurnInput) =>
  executionMode === "plan" || readOnly;

/** Whether nobody is asked, whatever the agent does. */
export const hasFullAccess = (input: RuntimeTurnInput) =>
  input.permission === "full" && !mayOnlyLook(input);

const isAutomatic = ({ effort, model }: RuntimeTurnInput) => effort === "auto" || model === "auto";

function effortFor(input: RuntimeTurnInput): string {
  const { effort, model, nativeAccount, executionMode, workflowKind } = input;
  if (!isAutomatic(input)) return effort;
  const facts = {
    promptText: input.routingPrompt,
    executionMode,
    workflowKind,
    hasAttachments: input.attachments.length > 0,
  };
  if (nativeAccount) return resolveNativeAutoEffort(facts);
  const route = resolveZundraAutoRoute({
    ...facts,
    requestedModel: model,
    requestedEffort: effort,
  });
  return route?.thinkingLevel ?? "high";
}

/** What the tool would otherwise do unasked. */
const restraints = {
  // A skill's text can hold commands, which run as soon as the skill is used.
  disableSkillShellExecution: true,
  // Agents of other chats would write to this one's, past the user.
  crossSessionInbound: "refuse",
};

/** What the user has set for their own account; on Gemini, what works without the maker. */
function settingsArgument({ config }: ClaudeFolders, isNative: boolean): string {
  if (!isNative) {
    // Else each host that the agent reads from is first asked of the maker, which fails without an account.
    const settings = { ...restraints, skipWebFetchPreflight: true };
    return `--settings=${JSON.stringify(settings)}`;
  }
  const own = userSettings(join(config, "settings.json"));
  const path = join(config, "zundra-settings.json");
  if (!own) {
    rmSync(path, { force: true });
    return `--settings=${JSON.stringify(restraints)}`;
  }
  // They may hold a key, which has no place in a command line.
  atomicJson(path, { ...own, ...restraints });
  return `--settings=${path}`;
}

function userSettings(path: string): Record<string, unknown> | undefined {
  try {
    const settings: unknown = lstatSync(path).isFile() && JSON.parse(readFileSync(path, "utf8"));
    return isRecord(settings) ? settings : undefined;
  } catch {
    return undefined;
  }
}

/** What a turn on Gemini tells the tool and the gateway. */
export function geminiVariables(input: RuntimeTurnInput): Environment {
  const { model, searchOwner } = input;
  const headers = [
    ...(searchOwner === undefined ? [] : [`X-Zundra-Search-Owner: ${searchOwner}`]),
    ...(isAutomatic(input) ? ["X-Zundra-Effort: auto"] : []),
  ];
  return {
    ANTHROPIC_MODEL: model,
    ANTHROPIC_DEFAULT_SONNET_MODEL: model,
    ANTHROPIC_DEFAULT_OPUS_MODEL: model,
    ANTHROPIC_DEFAULT_HAIKU_MODEL: model,
    CLAUDE_CODE_MAX_CONTEXT_TOKENS: geminiWindow.total,
    CLAUDE_CODE_AUTO_COMPACT_WINDOW: geminiWindow.compactAt,
    // Else most tools hide behind one whose answers only the maker's service can read.
    ENABLE_TOOL_SEARCH: "false",
    ...(headers.length > 0 && { ANTHROPIC_CUSTOM_HEADERS: headers.join("\n") }),
  };
}
