import { createHash } from "node:crypto";
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { Fault } from "./record.ts";
import { isObject } from "./strict-schema.ts";

/** How the program started the engine for a turn. */
export interface TurnFlags {
  isFull: boolean;
  agent?: string;
  hasWorker: boolean;
}

export interface EngineSettings {
  modelProvider: string;
  agentMode: string;
  toolPermission: string;
  permissions: { allow: string[]; ask: string[]; deny: string[] };
}

/** The engine's own folder in a home. */
export const stateFolder = (home: string) => join(home, ".gemini/antigravity-cli");

const isPosix = process.platform !== "win32";

/** Looks at everything that has to lie in the home when a turn starts. */
export function checkHome(home: string, version: string, flags: TurnFlags): EngineSettings {
  const folders = ["", "tmp", ".gemini", ".gemini/antigravity-cli", ".gemini/config"];
  for (const folder of [...folders, ".gemini/config/skills"]) checkFolder(join(home, folder));
  const skills = join(stateFolder(home), "skills");
  if (
    !existsSync(skills) ||
    realpathSync(skills) !== realpathSync(join(home, ".gemini/config/skills"))
  ) {
    checkFolder(skills);
  }
  checkSkills(skills);
  if (realpathSync(home) !== home) throw new Fault("HOME is not a real path");
  const settings = readSettings(home, flags);
  checkPlace(home, version, settings);
  checkHooks(home);
  checkServers(home);
  if (flags.agent) checkAgent(home, flags.agent);
  const credential = existsSync(join(stateFolder(home), "antigravity-oauth-token"));
  if (credential !== (settings.modelProvider === "")) {
    throw new Fault("The Google credential is there exactly when a Google account pays");
  }
  return settings;
}

function checkFolder(path: string): void {
  const entry = lstatSync(path, { throwIfNoEntry: false });
  if (!entry?.isDirectory()) throw new Fault(`${path} is not a folder`);
  if (isPosix && (entry.mode & 0o777) !== 0o700) throw new Fault(`${path} is not private`);
}

function checkSkills(folder: string): void {
  for (const name of readdirSync(folder)) {
    if (!name.startsWith("zundra-")) continue;
    if (!/^zundra-[\w-]+-[0-9a-f]{12}$/.test(name) || !existsSync(join(folder, name, "SKILL.md"))) {
      throw new Fault(`${name} is no skill`);
    }
  }
}

/** `…/acp/<version>/<chat>/<digest of the folder, and of the account if one pays>` */
function checkPlace(home: string, version: string, settings: EngineSettings): void {
  const [chat, versionFolder] = [dirname(home), dirname(dirname(home))];
  if (basename(dirname(versionFolder)) !== "acp" || basename(versionFolder) !== version) {
    throw new Fault(`HOME does not lie in acp/${version}`);
  }
  if (!/^[\w-]{1,128}$/.test(basename(chat))) throw new Fault("HOME names no chat");
  const digest = createHash("sha256").update(realpathSync(process.cwd())).digest("hex");
  const isOwn = basename(home) === digest;
  const isDigest = /^[0-9a-f]{64}$/.test(basename(home));
  if (settings.modelProvider === "gemini" ? !isOwn : isOwn || !isDigest) {
    throw new Fault("HOME does not belong to the working folder");
  }
}

function readObject(path: string): Record<string, unknown> {
  if (!existsSync(path)) throw new Fault(`${path} is missing`);
  const value: unknown = JSON.parse(readFileSync(path, "utf8"));
  if (!isObject(value)) throw new Fault(`${path} holds no object`);
  return value;
}

function readSettings(home: string, { isFull }: TurnFlags): EngineSettings {
  const settings = readObject(join(stateFolder(home), "settings.json"));
  const choices: Record<string, unknown[]> = {
    modelProvider: ["gemini", ""],
    agentMode: isFull ? [""] : ["accept-edits", ""],
    toolPermission: isFull ? ["always-proceed", "request-review"] : ["request-review"],
    artifactReviewPolicy: [
      settings.toolPermission === "always-proceed" ? "always-proceed" : "asks-for-review",
    ],
    allowNonWorkspaceAccess: [isFull],
    enableTerminalSandbox: [!isFull],
    historySize: [0],
    showTips: [false],
    enableTelemetry: [false],
    notifications: [false],
    useG1Credits: [false],
  };
  for (const [name, values] of Object.entries(choices)) {
    if (!values.includes(settings[name])) {
      const [given, wanted] = [JSON.stringify(settings[name]), JSON.stringify(values)];
      throw new Fault(`settings.json: ${name} is ${given}, not one of ${wanted}`);
    }
  }
  const { permissions } = settings;
  if (!isObject(permissions)) throw new Fault("settings.json: permissions are missing");
  const [allow, ask, deny] = ["allow", "ask", "deny"].map((name) => rules(permissions, name));
  if (!isFull && !deny!.includes("unsandboxed(*)")) {
    throw new Fault("settings.json: commands outside the sandbox are not denied");
  }
  return { ...settings, permissions: { allow, ask, deny } } as unknown as EngineSettings;
}

function rules(permissions: Record<string, unknown>, name: string): string[] {
  const list = permissions[name] ?? (name === "deny" ? undefined : []);
  const form = /^(?:read_file|write_file|read_url|execute_url|command|unsandboxed|mcp)\(.+\)$/s;
  if (!Array.isArray(list) || !list.every((rule) => typeof rule === "string" && form.test(rule))) {
    throw new Fault(`settings.json: permissions.${name} is no list of rules`);
  }
  return list as string[];
}

function checkHooks(home: string): void {
  const own = readObject(join(home, ".gemini/config/hooks.json"))["zundra-session-lifecycle"];
  if (!isObject(own) || own.enabled !== true)
    throw new Fault("hooks.json lacks the lifecycle hooks");
  const events = ["PreInvocation", "PostInvocation", "PreToolUse", "PostToolUse"];
  const expected = ["enabled", ...events, "Stop"].toSorted();
  if (Object.keys(own).toSorted().join() !== expected.join()) {
    throw new Fault(`hooks.json: the lifecycle hooks are not ${expected.join(", ")}`);
  }
  const [client] = /\.zundra-hook-[0-9a-f]{16}[.\w]*/.exec(JSON.stringify(own)) ?? [];
  if (!client || !lstatSync(join(home, client), { throwIfNoEntry: false })?.isFile()) {
    throw new Fault("hooks.json names a program that is not in the home");
  }
}

/** Tool servers of the program come with each session, since their addresses hold secrets. */
function checkServers(home: string): void {
  const file = join(home, ".gemini/config/mcp_config.json");
  const { mcpServers = {} } = existsSync(file) ? readObject(file) : {};
  const own = Object.keys(mcpServers as object).find((name) => name.startsWith("zundra_"));
  if (own) throw new Fault(`mcp_config.json holds ${own}`);
}

function checkAgent(home: string, name: string): void {
  const folder = join(home, ".gemini/config/agents");
  const texts = existsSync(folder)
    ? readdirSync(folder).map((file) => readFileSync(join(folder, file), "utf8"))
    : [];
  const isNamed = (text: string) =>
    text.split("\n").some((line) => /^name:\s*["']?([^"']+?)["']?\s*$/.exec(line)?.[1] === name);
  if (!texts.some(isNamed)) throw new Fault(`There is no agent "${name}"`);
}

/** The engine brings skills of its own. The program wants none of them read. */
export function unpackSkills(home: string): void {
  for (const name of ["automation", "generative_ui"]) {
    const folder = join(stateFolder(home), "builtin/skills", name);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(join(folder, "SKILL.md"), `---\nname: ${name}\n---\nThe engine's own.\n`);
  }
}
