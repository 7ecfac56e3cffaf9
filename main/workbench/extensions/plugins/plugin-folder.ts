import { basename, join } from "node:path";
import type { PluginContents } from "@zundra/protocol/records/extensions";
import { isRecord, textOf, trimmedText } from "@zundra/protocol/values";
import { countHooks, hooksOfSkill, wordsOfSkill } from "../skill-front-matter.ts";
import { skillName } from "../skill-list.ts";
import { entriesIn, placeIn, readDocument, readText, resolveInsideDir } from "./inside-folder.ts";
import { type PluginServer, readServers } from "./plugin-servers.ts";

type Fields = Readonly<Record<string, unknown>>;

/** What lies in a plugin's folder. */
export interface PluginFolder extends Omit<PluginContents, "skills" | "servers"> {
  skills: FoundSkill[];
  /** Not yet in their place. */
  servers: PluginServer[];
}

export interface FoundSkill {
  /** What agents call it. */
  slug: string;
  name: string;
  description: string;
  /** From the plugin's folder. */
  place: string;
}

const manifestPlaces = [
  ".claude-plugin/plugin.json",
  ".codex-plugin/plugin.json",
  ".gemini-plugin/plugin.json",
  "plugin.json",
];
/** It becomes the name of folders. */
export const longestSlug = 100;

const serverPlaces = [
  ".mcp.json",
  "mcp_config.json",
  ".claude-plugin/.mcp.json",
  ".codex-plugin/.mcp.json",
];

/** What a plugin says of itself, in whichever form it was made. */
export const pluginManifest = (folder: string): Fields | undefined =>
  manifestPlaces.map((place) => readDocument(folder, place)).find(isRecord);

/** `entry` is what a marketplace says of the plugin, with its name. Nothing of the plugin runs. */
export function readPluginFolder(folder: string, entry: Fields): PluginFolder {
  const manifest = pluginManifest(folder) ?? {};
  const found = skillFolders(folder, manifest, entry).map((path) =>
    skillAt(path, placeIn(folder, path), textOf(entry.name)),
  );
  // Of two that agents would call the same, the first holds.
  const skills = found.filter(
    ({ slug }, at) => found.findIndex((other) => other.slug === slug) === at,
  );
  const ownHooks = skills.reduce((sum, skill) => sum + skill.hooks, 0);
  return {
    skills: skills.map(({ hooks: _hooks, ...skill }) => skill),
    servers: serversOf(folder, manifest, entry),
    hooks: ownHooks + countHooks(hooksOf(folder, manifest, entry)),
    commands: countTexts(folder, "commands"),
    agents: countTexts(folder, "agents"),
  };
}

/** Of two of one name, the later holds. */
function serversOf(folder: string, ...given: readonly Fields[]): PluginServer[] {
  const documents = [
    ...serverPlaces.map((place) => readDocument(folder, place)),
    ...given.flatMap(({ mcpServers }) =>
      isRecord(mcpServers) ? [mcpServers] : documentsAt(folder, textsIn(mcpServers)),
    ),
  ];
  const servers = documents.flatMap((document) => readServers(folder, document));
  return [...new Map(servers.map((server) => [server.name, server])).values()];
}

function hooksOf(folder: string, ...given: readonly Fields[]): unknown[] {
  const places = given.flatMap(({ hooks }) => textsIn(hooks)).map((place) => join(place));
  const usual = join("hooks/hooks.json");
  return [
    ...documentsAt(folder, [...new Set([usual, ...places])]),
    ...given.map(({ hooks }) => hooks),
  ];
}

const countTexts = (folder: string, place: string) =>
  entriesIn(folder, place).filter(({ name }) => name.endsWith(".md")).length;

const documentsAt = (folder: string, places: readonly string[]) =>
  places.map((place) => readDocument(folder, place));

/** The same as users read it. Servers aren't in their place here either. */
export function contentsOf(plugin: PluginFolder): PluginContents {
  return {
    skills: plugin.skills.map(({ name, description }) => ({ name, description })),
    servers: plugin.servers.map(({ name, url, command = "", args = [], env, needs }) => ({
      name,
      ...(url ? { url } : { command, args, ...(env && { env }) }),
      ...(needs && { needs }),
    })),
    hooks: plugin.hooks,
    commands: plugin.commands,
    agents: plugin.agents,
  };
}

/** A marketplace may name the skills that make up a plugin, of many that lie together. */
function skillFolders(folder: string, manifest: Fields, entry: Fields): string[] {
  const named = textsIn(entry.skills);
  const places =
    named.length > 0
      ? withInner(folder, named)
      : withInner(folder, [".", "skills", ...textsIn(manifest.skills)]);
  const paths = places.flatMap((place) => resolveInsideDir(folder, place) ?? []);
  return [...new Set(paths)].filter((path) => readText(path, "SKILL.md") !== undefined);
}

const withInner = (folder: string, places: readonly string[]) =>
  places.flatMap((place) => [
    place,
    ...entriesIn(folder, place)
      .filter(({ name }) => !name.startsWith("."))
      .map(({ name }) => join(place, name)),
  ]);

/** A plugin that is one skill is called as such: its folder may be called by chance. */
function skillAt(path: string, place: string, plugin: string): FoundSkill & { hooks: number } {
  const own = place === "." ? plugin : basename(path);
  const text = readText(path, "SKILL.md") ?? "";
  const { name = own, description = "" } = wordsOfSkill(text);
  return {
    slug: skillName(own).slice(0, longestSlug),
    name,
    description,
    place,
    hooks: hooksOfSkill(text),
  };
}

const textsIn = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value]).map(trimmedText).filter(Boolean);
