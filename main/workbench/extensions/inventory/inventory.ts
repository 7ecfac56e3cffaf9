import { dirname, join, resolve } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { t } from "@zundra/localization/strings";
import { readableText } from "@zundra/protocol/user-error";
import type {
  CatalogueSkill,
  ExtensionsSnapshot,
  ManagedToolServer,
  Marketplace,
  PluginContents,
  PluginSkill,
  ToolServerStatus,
} from "@zundra/protocol/records/extensions";
import { mapInSteps } from "@zundra/system/steps";
import { connectorTarget, OFFICIAL_MCP_CONNECTORS } from "../connectors.ts";
import { CURATED_PLUGIN_BUNDLES, type CuratedPluginBundle } from "../curated-bundles.ts";
import { curatedFolders } from "../curated-installation.ts";
import {
  AGENT_SYSTEM_SKILLS,
  CURATED_BUILTIN_SKILLS,
  type CuratedSkill,
  PRIMARY_RUNTIME_SKILLS,
  type SkillGroup,
  skillMarkdown,
} from "../curated-skills.ts";
import type { ZundraCustomizations } from "../customizations/customizations.ts";
import type { CodexHomes, Extensions } from "../extensions.ts";
import { type McpServerRecord, type McpServers, recordOf } from "../server-registry.ts";
import { wordsOfSkill } from "../skill-front-matter.ts";
import {
  isThere,
  normalizeSkillSlug,
  parseSkillFrontmatter,
  type SharedSkill,
  skillFolder,
} from "../skill-list.ts";
import { cloudExtensionSnapshot, type CloudExtensionSnapshot } from "./cloud-extensions.ts";
import { type CheckedServer, NobodyAsksError, ServerChecks } from "./server-checks.ts";

/** Whether there is a way to Google Workspace, and whether the user has taken it. */
export interface GoogleWorkspaceState {
  isOffered: boolean;
  isConnected: boolean;
}

export interface InventoryOptions {
  root: string;
  extensions: Extensions;
  customizations: Pick<ZundraCustomizations, "list">;
  codex: () => Pick<CodexHomes, "startCodex" | "askCodex">;
  googleWorkspace: () => GoogleWorkspaceState;
  /** More is known than when the list was last given. */
  onNews: () => void;
}

/** Which servers are asked for their tools: those that nobody has asked yet, or also those that failed. */
export type ServersToAsk = "new" | "failed";

interface KnownServer extends CheckedServer {
  server: McpServerRecord;
  isSignedIn: boolean;
}

/** Everything that agents can use, in one list. What can't be read costs its own rows and a sentence. */
export class Inventory {
  readonly #options: InventoryOptions;
  readonly #checks: ServerChecks;
  /** Why no server can be asked. */
  #problem = "";

  constructor(options: InventoryOptions) {
    this.#options = options;
    this.#checks = new ServerChecks((name) => this.#askServer(name), options.onNews);
  }

  /** Without `ask`, no server is started for it. */
  async list(ask?: ServersToAsk | null): Promise<ExtensionsSnapshot> {
    const { extensions } = this.#options;
    const problems: string[] = [];
    /** Fails for nothing: what can't be read is missing, and told. */
    const read = <Result>(titleKey: string, otherwise: Result, source: () => Result): Result => {
      try {
        return source();
      } catch (error) {
        const detail = sentenceOf(error);
        problems.push(t("tools.loadError", { section: t(titleKey), detail }));
        return otherwise;
      }
    };
    read("tools.skillsTitle", undefined, () => extensions.curated.ensureCuratedExtensions());
    const readServers = () => read("tools.mcpTitle", [], () => this.#servers());
    if (ask) {
      const on = readServers().filter(({ server }) => server.enabled !== false);
      await this.#checks.ask(on, { again: ask === "failed" });
    }
    const shared = read("tools.skillsTitle", [], () => extensions.skills.read());
    // What many skills say of themselves takes a while to read at first.
    await mapInSteps(shared, ({ path }) => parseSkillFrontmatter(path));
    // Should the list of marketplaces be unreadable, that is told below.
    const lostFolders = await extensions.plugins.lostFolders().catch(() => []);
    // The rest is read at once, so that the list tells how things are when it comes.
    const servers = readServers();
    const saved = read("tools.mcpTitle", {}, () => extensions.servers.read());
    const statuses = this.#statuses(servers, saved);
    const marketplaces = read("tools.pluginsTitle", null, () =>
      extensions.plugins.list(lostFolders),
    );
    const active = extensions.curated.activeBundles(saved);
    const { isOffered, isConnected } = this.#options.googleWorkspace();
    return {
      ...this.#skills(shared),
      pluginSkills: [
        ...active.map((bundle) => this.#bundleSkill(bundle, shared)),
        ...read("tools.skillsTitle", [], () => extensions.pluginSkills()),
      ],
      mcp: { data: statuses },
      managedMcp: servers
        .filter(({ name }) => Object.hasOwn(saved, name))
        .map(({ server, isSignedIn }) => managedServer(server, isSignedIn)),
      waitingMcp: read("tools.mcpTitle", [], () => extensions.waitingServers()).map(
        ({ needs = [], ...server }) => ({ ...server, needs }),
      ),
      officialMcp: [...OFFICIAL_MCP_CONNECTORS],
      plugins: marketplaces && { marketplaces },
      curatedPlugins: CURATED_PLUGIN_BUNDLES.map((bundle) => ({
        ...looksOf(bundle),
        installed: active.includes(bundle),
        skillIds: [bundle.skillId],
        mcpNames: bundle.mcpServers.map(({ name }) => name),
        brings: broughtBy(bundle, saved),
        ...(bundle.oauthId === "google-workspace" && { connected: isConnected }),
      })),
      googleWorkspaceOffered: isOffered,
      googleWorkspaceConnected: isConnected,
      errors: [
        ...new Set([
          ...problems,
          ...this.#serverProblems(statuses),
          ...lostMarketplaces(marketplaces ?? []),
        ]),
      ],
    };
  }

  /** What the account's cloud workspace gets of it. */
  cloudExtensionSnapshot(): Promise<CloudExtensionSnapshot> {
    const { root, extensions, customizations } = this.#options;
    return cloudExtensionSnapshot({
      root,
      skills: extensions.skills.read(),
      customizations: customizations.list(),
      servers: Object.values(extensions.servers.read()),
    });
  }

  #skills(shared: readonly SharedSkill[]) {
    const { root } = this.#options;
    const fromCatalogue =
      (group: SkillGroup) =>
      (skill: CuratedSkill): CatalogueSkill => ({
        ...skill,
        ...savedSkill(shared, join(root, curatedFolders[group], skill.id)),
      });
    const managed = Object.values(curatedFolders).map((folder) => join(root, folder));
    const isImported = ({ path }: SharedSkill) =>
      !managed.includes(dirname(resolve(skillFolder(path))));
    return {
      sharedSkills: [...shared],
      runtimeSkills: PRIMARY_RUNTIME_SKILLS.map(fromCatalogue("runtime")),
      curatedSkills: CURATED_BUILTIN_SKILLS.map(fromCatalogue("builtin")),
      importedSkills: shared
        .filter((skill) => isThere(skill) && isImported(skill))
        .map(({ path, enabled }) => ({
          id: path,
          ...shownWords(path),
          path,
          enabled: enabled !== false,
        })),
      systemSkills: [...AGENT_SYSTEM_SKILLS],
    };
  }

  #bundleSkill(bundle: CuratedPluginBundle, shared: readonly SharedSkill[]): PluginSkill {
    const { id, skillId, titleKey, badgeKey } = bundle;
    const skill = savedSkill(shared, join(this.#options.root, curatedFolders.plugins, skillId));
    const words = shownWords(skill.path);
    return { id: skillId, ...words, ...skill, pluginId: id, pluginTitleKey: titleKey, badgeKey };
  }

  #servers(): KnownServer[] {
    const { extensions } = this.#options;
    const isAuthorized = extensions.signInTest();
    return Object.values(extensions.allServers()).map((server) => {
      const isSignedIn = isAuthorized(server);
      return { name: server.name, state: JSON.stringify([server, isSignedIn]), server, isSignedIn };
    });
  }

  /** A saved server says nothing of itself until somebody has asked it. */
  #statuses(servers: readonly KnownServer[], saved: McpServers): ToolServerStatus[] {
    return servers.flatMap((entry) => {
      const { url, enabled } = entry.server;
      const status = enabled === false ? undefined : this.#checks.statusOf(entry);
      if (!status && Object.hasOwn(saved, entry.name)) return [];
      return [{ name: entry.name, ...(url && { url }), ...status }];
    });
  }

  async #askServer(serverName: string): Promise<unknown> {
    const codex = this.#options.codex();
    try {
      await codex.startCodex("zundra");
      this.#tellProblem("");
    } catch (error) {
      this.#tellProblem(sentenceOf(error));
      throw new NobodyAsksError("No agent can start the server.", { cause: error });
    }
    const params = { serverName, detail: "toolsAndAuthOnly" };
    return codex.askCodex("zundra", "mcpServerStatus/list", params);
  }

  #tellProblem(problem: string): void {
    if (problem === this.#problem) return;
    this.#problem = problem;
    this.#options.onNews();
  }

  #serverProblems(statuses: readonly ToolServerStatus[]): string[] {
    const failed = statuses.filter(({ hasFailed }) => hasFailed).map(({ name }) => name);
    return [
      ...(this.#problem
        ? [t("tools.loadError", { section: t("tools.mcpTitle"), detail: this.#problem })]
        : []),
      ...(failed.length > 0 ? [t("local.mcp.silent", { names: failed.join(", ") })] : []),
    ];
  }
}

/** Pages never see the values of variables and headers. */
function managedServer(server: McpServerRecord, oauthConnected: boolean): ManagedToolServer {
  const { name, enabled, url, command, args = [], env = {}, headers = {} } = server;
  return {
    name,
    enabled: enabled !== false,
    ...(url ? { url } : { ...(command && { command }), args }),
    envKeys: Object.keys(env),
    headerKeys: Object.keys(headers),
    oauthConnected,
    isOffered: isOffered(server),
  };
}

/** By a connector or a bundle, with the same command or address. */
function isOffered({ name, url, command, args }: McpServerRecord): boolean {
  const ofBundles = CURATED_PLUGIN_BUNDLES.flatMap(({ mcpServers }) => mcpServers);
  const target = connectorTarget(name) ?? ofBundles.find((server) => server.name === name)?.target;
  if (!target) return false;
  const offered = recordOf(name, target);
  return isDeepStrictEqual([url, command, args], [offered.url, offered.command, offered.args]);
}

/** How a skill of the program's is saved: the user may have switched it off, or have one of its name. */
function savedSkill(shared: readonly SharedSkill[], folder: string) {
  const slug = normalizeSkillSlug(folder);
  const saved = shared.find(({ path }) => normalizeSkillSlug(path) === slug);
  return { path: saved?.path ?? folder, enabled: saved?.enabled !== false };
}

function shownWords(path: string): { name: string; description: string } {
  const { name = normalizeSkillSlug(path), description = "" } = parseSkillFrontmatter(path);
  return { name, description };
}

function looksOf({ mcpServers: _servers, skillId: _skill, ...looks }: CuratedPluginBundle) {
  return looks;
}

/** What the user has saved under a server's name is what a bundle would switch on. */
function broughtBy(
  { mcpServers, skillId }: CuratedPluginBundle,
  saved: McpServers,
): PluginContents {
  const { name = skillId, description = "" } = wordsOfSkill(skillMarkdown("plugins", skillId));
  return {
    skills: [{ name, description }],
    servers: mcpServers.map((server) => {
      const own = Object.hasOwn(saved, server.name) ? saved[server.name] : undefined;
      const { url, command = "", args = [] } = own ?? recordOf(server.name, server.target);
      return { name: server.name, ...(url ? { url } : { command, args }) };
    }),
    hooks: 0,
    commands: 0,
    agents: 0,
  };
}

const lostMarketplaces = (marketplaces: readonly Marketplace[]): string[] =>
  marketplaces
    .filter(({ plugins }) => plugins.some(({ availability }) => availability === "GONE"))
    .map(({ name, path = "" }) => t("tools.loadError", { section: name, detail: path }));

const sentenceOf = (error: unknown): string =>
  error instanceof Error ? readableText(error.message, t) : t("turn.errorTitle");
