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
const placeholder = /\$\{[^}]*\}/;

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

/** The servers of one document, by their names; what can't be used is passed over. */
export function readServers(folder: string, document: unknown): McpServerRecord[] {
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
): McpServerRecord | undefined {
  const url = trimmedText(entry.url) || trimmedText(entry.serverUrl);
  const command = trimmedText(entry.command);
  if (Boolean(url) === Boolean(command)) return undefined;
  const state = entry.enabled === false ? { enabled: false } : {};
  if (url) {
    if (placeholder.test(url) || new URL(url).protocol !== "https:") return undefined;
    const headers = mcpHeaders(withoutPlaceholders(entry.headers));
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
    if (!isValid || value.includes("\0") || placeholder.test(value.replace(rootNames, "")))
      return [];
    return [[name, value.replace(rootNames, root)] as const];
  });
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

const withoutPlaceholders = (headers: unknown) =>
  isRecord(headers)
    ? Object.fromEntries(
        Object.entries(headers).filter(([, value]) => !placeholder.test(String(value))),
      )
    : undefined;
