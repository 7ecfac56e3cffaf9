import type { RuntimeToolServer } from "../contracts/runtime-contract.ts";
import type { EngineToolServer } from "../engine/home/records.ts";
import { mcpEnvironment, mcpHeaders } from "./server-environment.ts";

const serverName = /^(?!(?:__proto__|constructor|prototype)$)[\w-]{1,64}$/;

/** The tool servers of a turn as the engine may start or reach them. Fails at the first that isn't sound. */
export function resolveZundraMcpServers(
  servers: Readonly<Record<string, RuntimeToolServer>>,
): Record<string, EngineToolServer> {
  const enabled = Object.entries(servers).filter(([, server]) => server.enabled !== false);
  return Object.fromEntries(enabled.map(([name, server]) => [name, resolveServer(name, server)]));
}

function resolveServer(name: string, server: RuntimeToolServer): EngineToolServer {
  const { command, url, args = [], env } = server;
  if (!serverName.test(name) || (server.name && server.name !== name)) {
    throw new Error("Invalid shared Zundra MCP server name.");
  }
  const hasTexts = Array.isArray(args) && args.every((word) => typeof word === "string");
  if (Boolean(command) === Boolean(url) || !hasTexts) {
    throw new Error("Invalid shared Zundra MCP transport.");
  }
  if (command) return { command, args, env: mcpEnvironment(env) };
  if (new URL(url ?? "").protocol !== "https:") {
    throw new Error("Shared remote Zundra MCP servers require HTTPS.");
  }
  const headers = mcpHeaders(server.headers);
  return { url: url ?? "", ...(headers && { headers }) };
}
