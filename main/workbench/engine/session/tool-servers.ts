import { constants } from "node:fs";
import { access, stat } from "node:fs/promises";
import { delimiter, isAbsolute, join } from "node:path";
import type { RuntimeToolServer } from "../../contracts/runtime-contract.ts";
import { resolveZundraMcpServers } from "../../extensions/engine-servers.ts";
import type { EngineToolServer } from "../home/records.ts";

const unavailable = "A registered Zundra MCP server command is unavailable.";

const pairs = (record: Readonly<Record<string, string>> = {}) =>
  Object.entries(record).map(([name, value]) => ({ name, value }));

/** A tool server as a session of the engine takes it. */
async function sessionServer(name: string, server: EngineToolServer, searchPath: string) {
  if ("url" in server) {
    return { type: "http", name, url: server.url, headers: pairs(server.headers) };
  }
  const command = await executable(server.command, searchPath);
  return { name, command, args: server.args, env: pairs(server.env) };
}

export type SessionServer = Awaited<ReturnType<typeof sessionServer>>;

/** The user's tool servers, without those that can't be started: a program may have been removed, for one. */
export async function usableServers(
  given: Readonly<Record<string, RuntimeToolServer>>,
  searchPath: string,
): Promise<{ servers: SessionServer[]; broken: string[] }> {
  const servers: SessionServer[] = [];
  const broken: string[] = [];
  for (const [name, server] of Object.entries(given)) {
    try {
      const [sound] = Object.values(resolveZundraMcpServers({ [name]: server }));
      if (sound) servers.push(await sessionServer(name, sound, searchPath));
    } catch {
      broken.push(name);
    }
  }
  return { servers, broken };
}

/** The file that a command means. The engine is never left to look for it in a chat's folder. */
export async function executable(command: string, searchPath: string): Promise<string> {
  if (!isAbsolute(command) && /[/\\]/.test(command)) {
    throw new Error(
      "A registered Zundra MCP command needs an absolute executable path or a command name.",
    );
  }
  const folders = searchPath.split(delimiter).filter((folder) => isAbsolute(folder));
  const places = isAbsolute(command) ? [command] : folders.map((folder) => join(folder, command));
  for (const path of places) if (await isExecutable(path)) return path;
  throw new Error(unavailable);
}

async function isExecutable(path: string): Promise<boolean> {
  try {
    if (!(await stat(path)).isFile()) return false;
    // Windows knows no such right.
    if (process.platform !== "win32") await access(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
