import type { RuntimeToolServer } from "../contracts/runtime-contract.ts";
import { mcpEnvironment, mcpHeaders } from "../extensions/server-environment.ts";

const serverName = /^(?!(?:__proto__|constructor|prototype)$)[\w-]{1,64}$/;

/** The tool servers of a turn, in the form of the tool's own file. Fails with a sentence for a bad one. */
export function toolServersFile(servers: Readonly<Record<string, RuntimeToolServer>>): string {
  const entries = Object.entries(servers).flatMap(([key, server]) => {
    if (server.enabled === false) return [];
    const name = server.name ?? key;
    if (!serverName.test(name)) throw new Error("Invalid registered MCP server name.");
    return [[name, entryFor(server)]];
  });
  return JSON.stringify({ mcpServers: Object.fromEntries(entries) }, (_, value: unknown) =>
    typeof value === "string" ? asWritten(value) : value,
  );
}

/**
 * The tool fills in variables of its own, once in each text: also the keys that no tool server gets. This one is
 * never set, and leaves the dollar that it stands for.
 */
const asWritten = (text: string) => text.replaceAll("${", "${ZUNDRA_DOLLAR:-$}{");

function entryFor({ url, command, headers: given, args = [], env }: RuntimeToolServer) {
  if (Boolean(url) === Boolean(command)) {
    throw new Error("A registered MCP server needs one command or HTTPS URL.");
  }
  if (url) {
    if (new URL(url).protocol !== "https:") throw new Error("Remote MCP servers require HTTPS.");
    const headers = mcpHeaders(given);
    return { type: "http", url, ...(headers && { headers }) };
  }
  if (!Array.isArray(args) || !args.every((argument) => typeof argument === "string")) {
    throw new Error("Invalid registered MCP arguments.");
  }
  return { type: "stdio", command, args, env: mcpEnvironment(env) };
}
