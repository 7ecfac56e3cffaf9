/** How agents reach a tool server: started here, or over HTTPS. */
export type ServerTarget = { command: string; args: readonly string[] } | { url: string };

export interface OfficialMcpConnector {
  /** Also the name under which it is saved once the user switches it on. */
  id: string;
  icon: string;
  titleKey: string;
  descKey: string;
  badgeKey: string;
  target: ServerTarget;
}

const npx = (...args: string[]): ServerTarget => ({ command: "npx", args: ["-y", ...args] });

function connector(
  id: string,
  icon: string,
  name: string,
  badge: string,
  target: ServerTarget,
): OfficialMcpConnector {
  const titleKey = `mcp.connector.${name}`;
  const descKey = `${titleKey}Desc`;
  return { id, icon, titleKey, descKey, badgeKey: `mcp.badge.${badge}`, target };
}

/** What users can switch on with one click. */
export const OFFICIAL_MCP_CONNECTORS: readonly OfficialMcpConnector[] = [
  connector(
    "chrome-devtools",
    "globe",
    "chromeDevtools",
    "googleOfficial",
    npx("chrome-devtools-mcp@latest"),
  ),
  connector("playwright", "terminal", "playwright", "browserQa", npx("@playwright/mcp@latest")),
  connector("github", "branch", "github", "codeAndPrs", {
    url: "https://api.githubcopilot.com/mcp/",
  }),
  connector("context7", "code", "context7", "codeAndPrs", npx("@upstash/context7-mcp@latest")),
  connector("figma", "sidebar", "figma", "designToCode", { url: "https://mcp.figma.com/mcp" }),
  connector(
    "firebase",
    "layers",
    "firebase",
    "googleOfficial",
    npx("firebase-tools@latest", "mcp"),
  ),
  connector("gemini-api-docs", "sparkle", "geminiDocs", "googleOfficial", {
    url: "https://gemini-api-docs-mcp.dev/",
  }),
  connector("notion", "file", "notion", "codeAndPrs", { url: "https://mcp.notion.com/mcp" }),
  connector("supabase", "layers", "supabase", "codeAndPrs", {
    url: "https://mcp.supabase.com/mcp",
  }),
  connector("linear", "listCheck", "linear", "codeAndPrs", { url: "https://mcp.linear.app/mcp" }),
  connector("stripe", "shield", "stripe", "codeAndPrs", { url: "https://mcp.stripe.com/" }),
  connector("memory", "bulb", "memory", "codeAndPrs", npx("@modelcontextprotocol/server-memory")),
];

export function connectorTarget(id: string): ServerTarget | undefined {
  return OFFICIAL_MCP_CONNECTORS.find((connector) => connector.id === id)?.target;
}
