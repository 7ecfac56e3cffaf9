import { existsSync, mkdirSync, rmSync } from "node:fs";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import type { PluginSkill, ToolServerInput } from "@zundra/protocol/records/extensions";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord, textOf } from "@zundra/protocol/values";
import { replaceFile } from "@zundra/system/replace-file";
import { isInside } from "../../files/inside.ts";
import { realPathOf } from "../../files/real-path.ts";
import type { CodexExtensions } from "../codex/engine.ts";
import type { CodexLine } from "../contracts/chat-routing.ts";
import type { TurnExtensions } from "../contracts/turn-extensions.ts";
import { CuratedInstallation, curatedFolders, curatedMarketplace } from "./curated-installation.ts";
import { type PluginServer, serverForAgents } from "./plugins/plugin-servers.ts";
import { Plugins } from "./plugins/plugins.ts";
import { PluginSkillSwitches } from "./plugins/skill-switches.ts";
import { copySkill, syncCodexSkills } from "./private-skills.ts";
import { type McpServerRecord, type McpServers, ServerRegistry } from "./server-registry.ts";
import { ServerSignIns } from "./server-sign-ins.ts";
import { mcpServersToml } from "./servers-toml.ts";
import {
  importedSkills,
  isThere,
  normalizeSkillSlug,
  type SharedSkill,
  skillFolder,
  SkillList,
  skillName,
} from "./skill-list.ts";

/** The two Codex tools, which keep what they know of tool servers and skills in homes of their own. */
export interface CodexHomes {
  codexHome: (line: CodexLine) => string;
  writeCodexConfig: (line: CodexLine) => void;
  /** Fails when the tool doesn't run. */
  askCodex: (line: CodexLine, method: string, params?: Record<string, unknown>) => Promise<unknown>;
  startCodex: (line: CodexLine) => Promise<void>;
  /** All chats must load their threads anew. */
  forgetLoaded: () => void;
}

/** For a workbench with other agents alone. */
export const noCodexHomes = (root: string): CodexHomes => ({
  codexHome: (line) => join(root, "runtime", line === "codex" ? "codex-native" : "codex"),
  writeCodexConfig: () => undefined,
  askCodex: () => Promise.reject(new Error("There is no Codex tool.")),
  startCodex: () => Promise.reject(new Error("There is no Codex tool.")),
  forgetLoaded: () => undefined,
});

export interface ExtensionsOptions {
  root: string;
  codex: () => CodexHomes;
  /** Gives the address at which it goes on. */
  signInToGoogle?: () => Promise<string>;
  /** Whether an agent is at work in any chat. */
  isAtWork: () => boolean;
  /** What agents can use has changed. */
  onChange?: () => void;
  onProblem: (error: unknown) => void;
}

const lines: readonly CodexLine[] = ["zundra", "codex"];

/** The tool servers and skills that the user has given to all agents. */
export class Extensions implements TurnExtensions, CodexExtensions {
  readonly servers: ServerRegistry;
  readonly curated: CuratedInstallation;
  readonly plugins: Plugins;
  readonly skills: SkillList;
  readonly #switches: PluginSkillSwitches;
  readonly #options: ExtensionsOptions;

  constructor(options: ExtensionsOptions) {
    this.#options = options;
    this.servers = new ServerRegistry(options.root, options.onProblem);
    this.skills = new SkillList(options.root, options.onProblem);
    this.curated = new CuratedInstallation({
      root: options.root,
      servers: this.servers,
      skills: this.skills,
    });
    this.plugins = new Plugins(options);
    this.#switches = new PluginSkillSwitches(options.root);
  }

  addMcp(input: ToolServerInput): void {
    this.servers.add(input);
    if (input.enabled === false) this.curated.serverGone(input.name);
    this.#serversChanged();
  }

  removeMcp(name: string): void {
    this.servers.remove(name);
    this.curated.serverGone(name);
    this.#serversChanged();
  }

  setMcpEnabled(name: string, enabled: boolean): void {
    this.servers.setEnabled(name, enabled);
    if (!enabled) this.curated.serverGone(name);
    this.#serversChanged();
  }

  /** Begins a sign-in to a remote server; gives the address at which it goes on. */
  async connectMcp(name: string): Promise<string> {
    const { signInToGoogle } = this.#options;
    if (name === "google-workspace" && signInToGoogle) return signInToGoogle();
    const codex = this.#options.codex();
    await codex.startCodex("zundra");
    await codex.askCodex("zundra", "config/mcpServer/reload", {}).catch(() => undefined);
    const answer = await codex.askCodex("zundra", "mcpServer/oauth/login", { name });
    return textOf(isRecord(answer) ? answer.authorizationUrl : undefined);
  }

  /** A sign-in to a server has ended: both tools and all other agents have it from now on. */
  signInEnded(): void {
    this.syncCredentials();
    this.#tellCodex("config/mcpServer/reload", {});
    this.#options.onChange?.();
  }

  importSkill(directory: string): void {
    this.#requireIdle();
    const folder = typeof directory === "string" && isAbsolute(directory) ? directory : "";
    const name = basename(folder).replace(/[^\w-]/g, "-");
    const isName = name !== "" && !["__proto__", "constructor", "prototype"].includes(name);
    if (!isName || !existsSync(join(folder, "SKILL.md"))) throw new UserError("error.skillFolder");
    const [imported, ownSkills] = this.#ownFolders();
    const target = join(imported, name);
    const skills = this.skills.read();
    const isTaken =
      skills.some((skill) => isThere(skill) && skillName(skill.path) === name) ||
      [target, join(ownSkills, name)].some((path) => existsSync(path));
    if (isTaken) throw new UserError("error.skillExists");
    mkdirSync(imported, { recursive: true, mode: 0o700 });
    copySkill(folder, target);
    this.skills.write([...skills, { path: target, enabled: true }]);
    this.sync();
  }

  /** Deletes what was copied here; a folder of the user's own stays where it is. */
  removeSkill(path: string): void {
    this.#requireIdle();
    const skills = this.skills.read();
    const removed = skills.filter((skill) => isSameFolder(skill.path, path));
    if (removed.length === 0 || removed.some((skill) => this.#isCurated(skill.path))) {
      throw new UserError("error.skillUnknown");
    }
    this.skills.write(skills.filter((skill) => !removed.includes(skill)));
    const ownFolders = this.#ownFolders().flatMap((own) => realPathOf(own) ?? []);
    for (const folder of removed.flatMap((skill) => realPathOf(skillFolder(skill.path)) ?? [])) {
      if (ownFolders.some((own) => isInside(own, folder))) rmSync(folder, { recursive: true });
    }
    this.sync();
  }

  setSkillEnabled(path: string, enabled: boolean): void {
    if (typeof enabled !== "boolean") throw new UserError("error.skillUnknown");
    this.curated.ensureCuratedExtensions();
    const name = normalizeSkillSlug(path);
    const isMeant = (skill: SharedSkill) => normalizeSkillSlug(skill.path) === name;
    const skills = this.skills.read();
    const own = skills.find(isMeant);
    const first = own ?? this.pluginSkills().find(isMeant);
    if (!first) throw new UserError("error.skillUnknown");
    if (own) {
      this.skills.write(skills.map((skill) => (isMeant(skill) ? { ...skill, enabled } : skill)));
    } else {
      this.#switches.set(first.path, enabled);
    }
    this.sync();
    const file = join(skillFolder(first.path), "SKILL.md");
    this.#tellCodex("skills/config/write", { path: file, enabled });
  }

  async addMarketplace(source: string): Promise<void> {
    this.#requireIdle();
    await this.plugins.add(source);
    this.#options.onChange?.();
  }

  /** Ends the fetching of a repository that takes too long. */
  cancelMarketplace(source: string): void {
    this.plugins.cancelAdding(source);
  }

  /** Goes with all of its plugins. */
  async removeMarketplace(place: string): Promise<void> {
    this.#requireIdle();
    await this.#changePlugins(() => this.plugins.remove(place));
  }

  /** What a plugin brings is read before it is installed; some have to be fetched for that. */
  fetchPlugin(id: string): Promise<void> {
    return this.plugins.fetchPlugin(id);
  }

  async installPlugin(name: string, marketplacePath: string): Promise<void> {
    const isCurated = !marketplacePath || marketplacePath === curatedMarketplace;
    if (isCurated && this.curated.install(name)) {
      this.#serversChanged();
      return;
    }
    await this.#changePlugins(() => this.plugins.install(name, marketplacePath));
  }

  async uninstallPlugin(id: string): Promise<void> {
    if (this.curated.uninstall(id)) {
      this.#serversChanged();
      return;
    }
    await this.#changePlugins(() => this.plugins.uninstall(id));
  }

  /** The skills of installed plugins. Of several that agents would call the same, the first holds. */
  pluginSkills(): PluginSkill[] {
    const names = new Set(this.skills.read().map(({ path }) => skillName(path)));
    const off = this.#switches.read();
    return this.plugins.installed().flatMap(({ id, title, marketplaceName, skills }) =>
      skills
        .filter(({ path }) => !names.has(skillName(path)) && names.add(skillName(path)))
        .map((skill) => ({
          ...skill,
          id: `${id}:${skill.name}`,
          pluginId: id,
          pluginTitle: title,
          marketplaceName,
          enabled: !off.includes(skill.path),
        })),
    );
  }

  /** What the user has saved takes the place of a plugin's server of the same name. */
  allServers(): McpServers {
    const servers = this.#pluginServers().map(serverForAgents);
    return {
      ...Object.fromEntries(servers.map((server) => [server.name, server])),
      ...this.servers.read(),
    };
  }

  /** Servers of plugins that wait for values which only the user has. */
  waitingServers(): PluginServer[] {
    const saved = this.servers.read();
    return this.#pluginServers().filter(({ name, needs }) => needs && !Object.hasOwn(saved, name));
  }

  #pluginServers(): PluginServer[] {
    return this.plugins.installed().flatMap((plugin) => plugin.servers);
  }

  /** Tells which servers the user has signed in to. */
  signInTest(): (server: McpServerRecord) => boolean {
    const signIns = this.#signIns();
    const credentials = signIns.read();
    return (server) =>
      signIns.authorize({ ...server, enabled: true, headers: {} }, credentials).headers
        ?.Authorization !== undefined;
  }

  /** Those that are off stay in: every agent passes them over. Headers may hold tokens. */
  readonly effectiveMcpServers = (): McpServers => {
    this.syncCredentials();
    const signIns = this.#signIns();
    const credentials = signIns.read();
    return Object.fromEntries(
      Object.entries(this.allServers()).map(([name, server]) => [
        name,
        signIns.authorize(server, credentials),
      ]),
    );
  };

  /** Without those whose folder is gone, and each name once: no chat may end for that. */
  readonly effectiveSharedSkills = (): readonly SharedSkill[] =>
    usableSkills([...this.skills.read(), ...this.pluginSkills()]);

  readonly toolServers = (): string => mcpServersToml(this.allServers());

  /** A failure leaves the copies in a tool's home as they are, and holds up neither chats nor changes. */
  readonly syncSkills = (home: string): void => {
    try {
      syncCodexSkills(home, this.effectiveSharedSkills());
    } catch (error) {
      this.#options.onProblem(error);
    }
  };

  readonly syncCredentials = (): boolean => this.#signIns().sync();

  /** The one place that tells the agents' homes of a change. The next turn of each chat sees it. */
  sync({ reloadMcp = false } = {}): void {
    const { root, codex, onProblem, onChange } = this.#options;
    replaceFile(join(root, "mcp.toml"), this.toolServers());
    this.syncCredentials();
    const homes = codex();
    for (const line of lines.filter((known) => existsSync(homes.codexHome(known)))) {
      try {
        this.syncSkills(homes.codexHome(line));
        homes.writeCodexConfig(line);
      } catch (error) {
        // The change is saved all the same, and the next start of the tool tries again.
        onProblem(error);
      }
    }
    homes.forgetLoaded();
    if (reloadMcp) this.#tellCodex("config/mcpServer/reload", {});
    onChange?.();
  }

  /** Agents hear of it also when it failed half-way. */
  async #changePlugins(change: () => Promise<void>): Promise<void> {
    try {
      await change();
    } finally {
      this.#switches.forgetMissing();
      this.sync({ reloadMcp: true });
    }
  }

  #serversChanged(): void {
    this.curated.ensureCuratedExtensions();
    this.sync({ reloadMcp: true });
  }

  /** A tool that doesn't run reads its files when it starts. */
  #tellCodex(method: string, params: Record<string, unknown>): void {
    for (const line of lines) {
      this.#options
        .codex()
        .askCodex(line, method, params)
        .catch(() => undefined);
    }
  }

  #signIns(): ServerSignIns {
    const { codexHome } = this.#options.codex();
    return new ServerSignIns(lines.map(codexHome));
  }

  /** Where imported skills lie, today and in earlier versions. */
  #ownFolders(): [string, string] {
    const { root, codex } = this.#options;
    return [join(root, importedSkills), join(codex().codexHome("zundra"), "skills")];
  }

  #isCurated(path: string): boolean {
    const parent = dirname(resolve(skillFolder(path)));
    return Object.values(curatedFolders).some(
      (folder) => parent === join(this.#options.root, folder),
    );
  }

  #requireIdle(): void {
    if (this.#options.isAtWork()) throw new UserError("error.stopBeforeTools");
  }
}

/** Agents know a skill by its name: of two that are on, the first holds. */
function usableSkills(skills: readonly SharedSkill[]): SharedSkill[] {
  const names = new Set<string>();
  return skills.filter((skill) => {
    if (!isThere(skill)) return false;
    const name = skillName(skill.path);
    if (skill.enabled === false) return true;
    return !names.has(name) && names.add(name);
  });
}

function isSameFolder(one: string, other: unknown): boolean {
  if (typeof other !== "string" || other.trim() === "") return false;
  const [a, b] = [skillFolder(one), skillFolder(other)];
  return a === b || (realPathOf(a) !== undefined && realPathOf(a) === realPathOf(b));
}
