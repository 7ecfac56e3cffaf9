import { mkdirSync, readFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { atomicJson } from "@zundra/system/replace-file";
import { connectorTarget } from "./connectors.ts";
import { CURATED_PLUGIN_BUNDLES, type CuratedPluginBundle } from "./curated-bundles.ts";
import { materializeSkillBundle, retireCuratedSkill } from "./curated-folders.ts";
import {
  CURATED_BUILTIN_SKILLS,
  PRIMARY_RUNTIME_SKILLS,
  retiredSkills,
  type SkillGroup,
  skillMarkdown,
} from "./curated-skills.ts";
import {
  type McpServerRecord,
  type McpServers,
  recordOf,
  type ServerRegistry,
} from "./server-registry.ts";
import { normalizeSkillSlug, type SharedSkill, skillFolder, type SkillList } from "./skill-list.ts";

/** Below the program's data. */
export const curatedFolders: Readonly<Record<SkillGroup, string>> = {
  runtime: "runtime-core-skills",
  builtin: "builtin-skills",
  plugins: "plugin-skills",
};

/** Where the program's own bundles come from, as pages call it. */
export const curatedMarketplace = "zundra-curated";

export interface CuratedInstallationOptions {
  root: string;
  servers: ServerRegistry;
  skills: SkillList;
}

/** Gives every user the skills that the program is shipped with, and keeps them current. */
export class CuratedInstallation {
  readonly #options: CuratedInstallationOptions;
  readonly #installedPath: string;

  constructor(options: CuratedInstallationOptions) {
    this.#options = options;
    this.#installedPath = join(options.root, "curated-plugins.json");
  }

  /** Bundles with all of their servers switched on, and those that the user has installed. */
  activeBundles(servers = this.#options.servers.read()): CuratedPluginBundle[] {
    const installed = this.#installed();
    return CURATED_PLUGIN_BUNDLES.filter(({ id, mcpServers }) => {
      return (
        installed.includes(id) ||
        (mcpServers.length > 0 && mcpServers.every(({ name }) => isOn(servers, name)))
      );
    });
  }

  /** False when there is no such bundle. What the user has saved under a server's name stays, and is switched on. */
  install(id: string): boolean {
    const bundle = CURATED_PLUGIN_BUNDLES.find((known) => known.id === id);
    if (!bundle) return false;
    const { servers } = this.#options;
    const saved = servers.read();
    const wanted = bundle.mcpServers.map(({ name, target }) => {
      const server = Object.hasOwn(saved, name) ? saved[name] : undefined;
      return [name, { ...(server ?? recordOf(name, target)), enabled: true }] as const;
    });
    if (wanted.length > 0) servers.write({ ...saved, ...Object.fromEntries(wanted) });
    atomicJson(this.#installedPath, [...new Set([...this.#installed(), id])]);
    return true;
  }

  /** Its servers are switched off, but for those that another bundle needs. */
  uninstall(id: string): boolean {
    const { servers } = this.#options;
    const active = this.activeBundles();
    const bundle = active.find((known) => known.id === id);
    if (!bundle) return false;
    const saved = servers.read();
    const others = active.filter((other) => other !== bundle);
    const isNeeded = (name: string) =>
      others.some(({ mcpServers }) => mcpServers.some((server) => server.name === name));
    const off = bundle.mcpServers.flatMap(({ name }) => {
      const server = Object.hasOwn(saved, name) ? saved[name] : undefined;
      return server && !isNeeded(name) ? [[name, { ...server, enabled: false }] as const] : [];
    });
    if (off.length > 0) servers.write({ ...saved, ...Object.fromEntries(off) });
    atomicJson(
      this.#installedPath,
      this.#installed().filter((other) => other !== id),
    );
    return true;
  }

  /** A bundle without its server is none. */
  serverGone(name: string): void {
    const installed = this.#installed();
    const kept = CURATED_PLUGIN_BUNDLES.filter(
      ({ id, mcpServers }) =>
        installed.includes(id) && !mcpServers.some((server) => server.name === name),
    ).map(({ id }) => id);
    if (kept.length !== installed.length) atomicJson(this.#installedPath, kept);
  }

  /** Brings everything in line with this version of the program; changes nothing when it is. */
  ensureCuratedExtensions(): void {
    const { root, servers, skills } = this.#options;
    const wanted: Record<SkillGroup, readonly string[]> = {
      runtime: PRIMARY_RUNTIME_SKILLS.map(({ id }) => id),
      builtin: CURATED_BUILTIN_SKILLS.map(({ id }) => id),
      plugins: this.activeBundles(this.#migrateServers(servers)).map(({ skillId }) => skillId),
    };
    const installed = this.#installed();
    // Bundles of earlier versions.
    if (installed.length !== this.#saved().length) atomicJson(this.#installedPath, installed);
    const before = skills.read();
    let listed = before;
    for (const group of Object.keys(curatedFolders) as SkillGroup[]) {
      const folder = join(root, curatedFolders[group]);
      const ids = wanted[group];
      if (ids.length > 0) mkdirSync(folder, { recursive: true, mode: 0o700 });
      for (const id of retiredSkills[group]) {
        if (!ids.includes(id)) retireCuratedSkill(join(folder, id));
      }
      listed = listed.filter(({ path }) => !isIn(folder, path) || ids.includes(slug(path)));
      for (const id of ids) {
        materializeSkillBundle(join(folder, id), skillMarkdown(group, id));
        listed = withSkill(listed, join(folder, id));
      }
    }
    if (JSON.stringify(listed) !== JSON.stringify(before)) skills.write(listed);
  }

  /** Entries that earlier versions saved and that work no more. What the user has added to one stays. */
  #migrateServers(registry: ServerRegistry): McpServers {
    const servers = registry.read();
    const changed = Object.values(servers).flatMap((server) => migrated(server) ?? []);
    if (changed.length === 0) return servers;
    const next = {
      ...servers,
      ...Object.fromEntries(changed.map((server) => [server.name, server])),
    };
    registry.write(next);
    return next;
  }

  #installed(): string[] {
    const saved = this.#saved();
    return CURATED_PLUGIN_BUNDLES.map(({ id }) => id).filter((id) => saved.includes(id));
  }

  /** A file that can't be read holds up neither skills nor servers. It is kept. */
  #saved(): readonly unknown[] {
    try {
      const saved: unknown = JSON.parse(readFileSync(this.#installedPath, "utf8"));
      return Array.isArray(saved) ? saved : [];
    } catch {
      return [];
    }
  }
}

const isOn = (servers: McpServers, name: string) =>
  Object.hasOwn(servers, name) && servers[name]?.enabled !== false;
const slug = normalizeSkillSlug;
const isIn = (folder: string, path: string) => dirname(resolve(skillFolder(path))) === folder;

function withSkill(skills: readonly SharedSkill[], folder: string): SharedSkill[] {
  const own = slug(folder);
  const isKnown = skills.some(({ path }) => slug(path) === own);
  return isKnown ? [...skills] : [...skills, { path: folder, enabled: true }];
}

const outdated: Readonly<Record<string, readonly string[]>> = {
  firebase: ["-y", "firebase-tools@latest", "experimental:mcp"],
  github: ["-y", "@modelcontextprotocol/server-github"],
  stripe: ["-y", "@stripe/mcp@latest", "--tools=all"],
};

function migrated(server: McpServerRecord): McpServerRecord | undefined {
  const { name, url, command, args = [], env = {}, enabled } = server;
  const old = Object.hasOwn(outdated, name) ? outdated[name] : undefined;
  const isOutdated = old && !url && command === "npx" && args.join("\n") === old.join("\n");
  const target = connectorTarget(name);
  if (!isOutdated || !target || Object.keys(env).length > 0) return undefined;
  return { ...recordOf(name, target), enabled: enabled !== false };
}
