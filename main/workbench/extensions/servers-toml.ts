import type { McpServers } from "./server-registry.ts";

/**
 * JSON's texts and lists are TOML's, too, but for half characters and one control character: with a single
 * one of these the tool would refuse its whole configuration.
 */
const written = (value: string | readonly string[]) =>
  JSON.stringify(value, (_, inner: unknown) =>
    typeof inner === "string" ? inner.replace(/\p{Surrogate}/gu, "\ufffd") : inner,
  ).replaceAll("\u007f", "\\u007f");

/** The servers as tables of the Codex tool's configuration. */
export function mcpServersToml(servers: McpServers): string {
  return Object.entries(servers)
    .map(([name, { enabled, url, headers, command, args = [], cwd, env }]) =>
      [
        `[mcp_servers.${name}]`,
        `enabled = ${enabled !== false}`,
        // Otherwise a server's own word that a tool only reads would spare the question.
        'default_tools_approval_mode = "prompt"',
        ...(url ? [`url = ${written(url)}`, ...table(`${name}.http_headers`, headers)] : []),
        ...(command
          ? [
              `command = ${written(command)}`,
              `args = ${written(args)}`,
              ...(cwd ? [`cwd = ${written(cwd)}`] : []),
              ...table(`${name}.env`, env),
            ]
          : []),
        "",
      ].join("\n"),
    )
    .join("\n");
}

function table(name: string, values: Record<string, string> = {}): string[] {
  const lines = Object.entries(values).map(([key, value]) => `${written(key)} = ${written(value)}`);
  return lines.length > 0 ? [`[mcp_servers.${name}]`, ...lines] : [];
}
