import { statSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import { mcpHeaders } from "../server-environment.ts";
import { isFreeServerName, type McpServerRecord } from "../server-registry.ts";
import { placeIn, resolveInsideDir } from "./inside-folder.ts";

/** Stands for the plugin's own folder, which is another one once the plugin is installed. */
const root = "${PLUGIN_ROOT}";
const rootNames = /\$\{(?:CLAUDE_)?PLUGIN_ROOT\}/g;
/** Agents would fill in secrets of the user's, and the user would not see it. */
const placeholder = /\$\{([^}]*)\}/g;

/** A plugin's server, and what the user has to put in the places that the plugin leaves open. */
export interface PluginServer extends McpServerRecord {
  /** Names such as "GITHUB_TOKEN". Without their values the server is off. */
  needs?: string[];
}

/** Puts a server in its place: `folder` has the plugin. */
export function serverAt<Server extends Partial<McpServerRecord>>(
  folder: string,
  server: Server,
): Server {
  const inPlace = (text: string) => text.replaceAll(root, folder);
  const { command, args, env, cwd } = server;
  return {
    ...server,
    ...(command && { command: inPlace(command) }),
    ...(args && { args: args.map(inPlace) }),
    ...(env && {
      env: Object.fromEntries(Object.entries(env).map(([name, value]) => [name, inPlace(value)])),
    }),
    ...(cwd && { cwd: inPlace(cwd) }),
  };
}

/** As agents get it: they would fill open places from their own environment, so of such a server only its name is left. */
export function serverForAgents({ needs, ...server }: PluginServer): McpServerRecord {
  if (!needs) return server;
  const { name, url, command = "" } = server;
  return { name, ...(url ? { url: new URL(url).origin } : { command, args: [] }), enabled: false };
}

/** The servers of one document, by their names; what can't be used is passed over. */
export function readServers(folder: string, document: unknown): PluginServer[] {
  if (!isRecord(document)) return [];
  const servers = "mcpServers" in document ? document.mcpServers : document;
  if (!isRecord(servers)) return [];
  return Object.entries(servers).flatMap(([name, entry]) => {
    try {
      return isFreeServerName(name) && isRecord(entry) ? (serverOf(folder, name, entry) ?? []) : [];
    } catch {
      return [];
    }
  });
}

function serverOf(
  folder: string,
  name: string,
  entry: Record<string, unknown>,
): PluginServer | undefined {
  const server = plainServerOf(folder, name, withDefaults(entry));
  if (!server) return undefined;
  const needs = openPlaces(server);
  return needs.length > 0 ? { ...server, needs, enabled: false } : server;
}

/** "${PORT:-80}" says itself what it is without the user. */
const withDefaults = (entry: Record<string, unknown>) =>
  JSON.parse(JSON.stringify(entry), (_name, value: unknown) =>
    typeof value === "string" ? value.replace(/\$\{\w+:-([^}]*)\}/g, "$1") : value,
  ) as Record<string, unknown>;

function openPlaces(server: McpServerRecord): string[] {
  const { url = "", command = "", args = [], env = {}, headers = {} } = server;
  const texts = [url, command, ...args, ...Object.values(env), ...Object.values(headers)];
  const names = texts.flatMap((text) =>
    [...text.replaceAll(root, "").matchAll(placeholder)].map(([, name = ""]) => name),
  );
  return [...new Set(names)];
}

function plainServerOf(
  folder: string,
  name: string,
  entry: Record<string, unknown>,
): McpServerRecord | undefined {
  const url = trimmedText(entry.url) || trimmedText(entry.serverUrl);
  const command = trimmedText(entry.command);
  if (Boolean(url) === Boolean(command)) return undefined;
  const state = entry.enabled === false ? { enabled: false } : {};
  if (url) {
    if (new URL(url).protocol !== "https:") return undefined;
    const headers = mcpHeaders(isRecord(entry.headers) ? entry.headers : undefined);
    return { name, url, ...(headers && { headers }), ...state };
  }
  const cwd = placeOf(folder, folder, trimmedText(entry.cwd).replace(rootNames, "."));
  const start = cwd ? join(folder, cwd) : folder;
  const isPath = /[\\/]/.test(command);
  const args = Array.isArray(entry.args)
    ? entry.args.filter((argument) => typeof argument === "string")
    : [];
  const env = environmentOf(entry.env);
  return {
    name,
    command: isPath ? whole(folder, start, command) : command,
    args: args.map((argument) => whole(folder, start, argument)),
    ...(cwd && { cwd: cwd === "." ? root : `${root}/${cwd}` }),
    ...(env && { env }),
    ...state,
  };
}

/** Agents start servers in folders of their own: a file of the plugin needs its whole path. */
function whole(folder: string, start: string, text: string): string {
  const named = text.replace(rootNames, root);
  const place = isAbsolute(named) ? undefined : placeOf(folder, start, named);
  const isFile = place !== undefined && statSync(join(folder, place)).isFile();
  return isFile || (place && /^\.\.?[\\/]/.test(named)) ? `${root}/${place}` : named;
}

function placeOf(folder: string, start: string, text: string): string | undefined {
  const path = text && resolveInsideDir(folder, join(start, text));
  return path ? placeIn(folder, path) : undefined;
}

function environmentOf(given: unknown): Record<string, string> | undefined {
  const kept = Object.entries(isRecord(given) ? given : {}).flatMap(([name, value]) => {
    const isValid = /^[A-Za-z_][A-Za-z0-9_]*$/.test(name) && typeof value === "string";
    if (!isValid || value.includes("\0")) return [];
    return [[name, value.replace(rootNames, root)] as const];
  });
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}
