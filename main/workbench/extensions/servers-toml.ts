import type { McpServers } from "./server-registry.ts";

/** The servers as tables of the Codex tool's configuration. JSON's texts and lists are TOML's, too. */
export function mcpServersToml(servers: McpServers): string {
  return Object.entries(servers)
    .map(([name, { enabled, url, headers, command, args = [], env }]) =>
      [
        `[mcp_servers.${name}]`,
        `enabled = ${enabled !== false}`,
        ...(url ? [`url = ${JSON.stringify(url)}`, ...table(`${name}.http_headers`, headers)] : []),
        ...(command
          ? [
              `command = ${JSON.stringify(command)}`,
              `args = ${JSON.stringify(args)}`,
              ...table(`${name}.env`, env),
            ]
          : []),
        "",
      ].join("\n"),
    )
    .join("\n");
}

function table(name: string, values: Record<string, string> = {}): string[] {
  const lines = Object.entries(values).map(
    ([key, value]) => `${JSON.stringify(key)} = ${JSON.stringify(value)}`,
  );
  return lines.length > 0 ? [`[mcp_servers.${name}]`, ...lines] : [];
}
