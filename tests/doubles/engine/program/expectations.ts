import { existsSync, realpathSync, statSync } from "node:fs";
import { isAbsolute } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { Fault } from "./record.ts";
import { isObject } from "./strict-schema.ts";

/** The program says this of itself, word for word. */
const greeting = {
  protocolVersion: 1,
  clientInfo: { name: "zundra", title: "Zundra", version: "0.2.9" },
  clientCapabilities: {
    fs: { readTextFile: false, writeTextFile: false },
    terminal: false,
    elicitation: { form: {}, url: {} },
    session: { compaction: {}, notices: {} },
  },
};

export function checkGreeting(params: object): void {
  if (!isDeepStrictEqual(params, greeting)) {
    throw new Fault(`initialize: ${JSON.stringify(params)} is not ${JSON.stringify(greeting)}`);
  }
}

export interface ServerRecord {
  type?: "http";
  name: string;
  url?: string;
  headers?: { name: string; value: string }[];
  command?: string;
  args?: string[];
  env?: { name: string; value: string }[];
}

export interface SessionParameters {
  cwd: string;
  mcpServers: ServerRecord[];
  additionalDirectories?: string[];
  systemPrompt?: { mode: string; content: { type: string; text: string }[] };
  _meta?: { antigravity?: { systemPrompt?: { append?: string }; eagerMcpServers?: string[] } };
}

export interface Offered {
  version: string;
  /** How the engine takes its instruction. */
  instruction: "systemPrompt" | "meta" | "not at all";
  directories: boolean;
  http: boolean;
}

/** Looks at the parameters of a new or resumed session, and gives the instruction in them. */
export function checkSession(
  params: SessionParameters,
  offered: Offered,
  hasWorker: boolean,
  modelProvider: string,
): string {
  const { cwd, mcpServers, additionalDirectories } = params;
  if (cwd !== realpathSync(process.cwd())) throw new Fault("cwd is not the process's own folder");
  if (additionalDirectories) {
    if (!offered.directories) throw new Fault("Further folders aren't offered");
    checkFolders([cwd, ...additionalDirectories]);
  }
  checkServers(mcpServers, offered.http);
  const isHttp = mcpServers.some(({ type }) => type === "http");
  const needsWorker = isHttp || (hasControl(offered.version) && modelProvider !== "");
  if (hasWorker !== needsWorker) {
    throw new Fault(`--process-per-session is ${needsWorker ? "missing" : "not needed"} here`);
  }
  return checkInstruction(params, offered);
}

/** These versions tell more about themselves than the protocol does. */
export const hasControl = (version: string) => ["1.5.9", "1.5.27"].includes(version);

function checkFolders(folders: string[]): void {
  if (folders.length < 2 || new Set(folders).size < folders.length) {
    throw new Fault("additionalDirectories is empty or names a folder twice");
  }
  for (const folder of folders) {
    if (!isAbsolute(folder) || !existsSync(folder) || realpathSync(folder) !== folder) {
      throw new Fault(`${folder} is no real folder`);
    }
  }
}

function checkServers(servers: ServerRecord[], isHttpOffered: boolean): void {
  const names = servers.map(({ name }) => name);
  if (new Set(names).size < names.length) throw new Fault("Two tool servers have one name");
  for (const { name, type, url = "", headers, command = "", args, env } of servers) {
    if (!/^[\w-]{1,64}$/.test(name)) throw new Fault(`"${name}" is no name of a tool server`);
    if (type === "http") {
      if (!isHttpOffered) throw new Fault("Tool servers over http aren't offered");
      if (!url.startsWith("https://") || !headers) throw new Fault(`${name} has no safe address`);
    } else if (!isAbsolute(command) || !statSync(command).isFile() || !args || !env) {
      throw new Fault(`${name} has no command that can be run`);
    }
  }
}

const eagerNames = ["zundra_tools", "zundra_workspace", "zundra_inference"];

function checkInstruction(params: SessionParameters, { version, instruction }: Offered): string {
  const { systemPrompt, _meta, mcpServers } = params;
  const eager = mcpServers.map(({ name }) => name).filter((name) => eagerNames.includes(name));
  const text = systemPrompt?.content[0]?.text;
  const appended = _meta?.antigravity?.systemPrompt?.append;
  const antigravity = {
    ...(instruction === "meta" && { systemPrompt: { append: appended } }),
    ...(version === "1.5.27" && eager.length > 0 && { eagerMcpServers: eager }),
  };
  const isEmpty = Object.keys(antigravity).length === 0;
  if (!isDeepStrictEqual(_meta, isEmpty ? undefined : { antigravity })) {
    throw new Fault(`_meta is ${JSON.stringify(_meta)}, not ${JSON.stringify({ antigravity })}`);
  }
  const expected =
    instruction === "systemPrompt"
      ? { mode: "append", content: [{ type: "text", text }] }
      : undefined;
  const given = instruction === "meta" ? appended : text;
  if (!isDeepStrictEqual(systemPrompt, expected) || (instruction !== "not at all" && !given)) {
    throw new Fault("The instruction doesn't come as the engine takes it");
  }
  return given ?? "";
}

/** `_meta` may hold anything by the protocol's rules. The program has only one use for it. */
export function checkNoMeta(value: unknown, place: string): void {
  if (Array.isArray(value)) value.forEach((item, index) => checkNoMeta(item, `${place}[${index}]`));
  if (!isObject(value)) return;
  if ("_meta" in value) throw new Fault(`${place}._meta is unknown`);
  for (const [name, member] of Object.entries(value)) checkNoMeta(member, `${place}.${name}`);
}
