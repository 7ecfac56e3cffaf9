import { join } from "node:path";
import type { ToolServerInput } from "@zundra/protocol/records/extensions";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord } from "@zundra/protocol/values";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson } from "@zundra/system/replace-file";
import { connectorTarget, type ServerTarget } from "./connectors.ts";
import { mcpEnvironment, mcpHeaders } from "./server-environment.ts";

/** A tool server as it is saved. Headers and variables may hold secrets. */
export interface McpServerRecord {
  name: string;
  url?: string;
  command?: string;
  args?: string[];
  /** Where it is started; only of a plugin's server, which lies there. */
  cwd?: string;
  env?: Record<string, string>;
  headers?: Record<string, string>;
  enabled?: boolean;
}

export type McpServers = Readonly<Record<string, McpServerRecord>>;

const serverName = /^[\w-]{1,64}$/;
const noNames: readonly string[] = ["__proto__", "constructor", "prototype"];
/** Under these, agents see the program's own tools. */
const ownName = /^zundra_(?:tools|media)/;

/** The tool servers that the user has added, in one file that holds nothing else. */
export class ServerRegistry {
  readonly #path: string;
  readonly #onProblem: (error: unknown) => void;

  constructor(root: string, onProblem: (error: unknown) => void) {
    this.#path = join(root, "mcp-servers.json");
    this.#onProblem = onProblem;
  }

  read(): McpServers {
    return readOrBeginAnew(this.#path, this.#onProblem, () =>
      readJsonState(this.#path, { empty: () => ({}), accept: acceptServers }),
    );
  }

  /** The server takes the place of any other of its name. */
  add(input: ToolServerInput): void {
    const { name, url, command, args = [], env, headers, enabled, preserveEnv } = input;
    checkName(name);
    if (Boolean(url) === Boolean(command)) throw new UserError("error.mcpTarget");
    if (url && new URL(url).protocol !== "https:") throw new UserError("error.mcpHttps");
    if (!isTextList(args)) throw new UserError("error.mcpArgs");
    if (command) mcpEnvironment(env);
    const givenHeaders = url ? mcpHeaders(headers) : undefined;

    const servers = this.read();
    const saved = Object.hasOwn(servers, name) ? servers[name] : undefined;
    const givenEnv = env && Object.keys(env).length > 0 ? env : undefined;
    const keptEnv = givenEnv ?? (preserveEnv ? saved?.env : undefined);
    // They may hold a token, which belongs to the place that it was given for.
    const mayKeep = input.preserveHeaders && originOf(saved?.url) === originOf(url);
    const keptHeaders = givenHeaders ?? (mayKeep ? saved?.headers : undefined);
    const server: McpServerRecord = url
      ? { name, url, ...(keptHeaders && { headers: keptHeaders }) }
      : { name, command, args, ...(keptEnv && { env: keptEnv }) };
    this.write({ ...servers, [name]: { ...server, enabled: enabled !== false } });
  }

  remove(name: string): void {
    const { [name]: removed, ...servers } = this.#with(name);
    if (removed) this.write(servers);
  }

  /** Also switches on a connector that was never saved. */
  setEnabled(name: string, enabled: boolean): void {
    if (typeof enabled !== "boolean") throw new UserError("error.mcpUnknown");
    const target = Object.hasOwn(this.read(), name) ? undefined : connectorTarget(name);
    const servers = target ? this.read() : this.#with(name);
    const server = target ? recordOf(name, target) : (servers[name] as McpServerRecord);
    this.write({ ...servers, [name]: { ...server, enabled } });
  }

  write(servers: McpServers): void {
    atomicJson(this.#path, servers);
  }

  #with(name: string): McpServers {
    const servers = this.read();
    if (typeof name !== "string" || !Object.hasOwn(servers, name)) {
      throw new UserError("error.mcpUnknown");
    }
    return servers;
  }
}

export function recordOf(name: string, target: ServerTarget): McpServerRecord {
  return "url" in target
    ? { name, url: target.url }
    : { name, command: target.command, args: [...target.args] };
}

const originOf = (url = "") => (URL.canParse(url) ? new URL(url).origin : undefined);

const isServerName = (name: unknown): name is string =>
  typeof name === "string" && serverName.test(name) && !noNames.includes(name);

/** Whether somebody may give a server this name. */
export const isFreeServerName = (name: string): boolean =>
  isServerName(name) && !ownName.test(name);

function checkName(name: unknown): void {
  if (!isServerName(name)) throw new UserError("error.mcpName");
  if (ownName.test(name)) {
    throw new Error(
      "zundra_tools is reserved for the built-in tools. Choose a different MCP server name.",
    );
  }
}

/** Somebody may have edited the file, and an agent refuses all of its settings for one that it can't read. */
function acceptServers(document: unknown): McpServers {
  if (!isRecord(document)) throw new Error("Unknown format.");
  for (const [name, server] of Object.entries(document)) {
    if (!serverName.test(name) || !isRecord(server) || !hasTarget(server)) {
      throw new Error(`Unknown format of "${name}".`);
    }
    mcpEnvironment(server.env);
    mcpHeaders(server.headers);
  }
  return document as unknown as McpServers;
}

function hasTarget({ url, command, args = [] }: Record<string, unknown>): boolean {
  return typeof (url ?? command) === "string" && isTextList(args);
}

const isTextList = (value: unknown) =>
  Array.isArray(value) && value.every((item) => typeof item === "string");
