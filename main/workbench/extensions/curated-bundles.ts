import { connectorTarget, type ServerTarget } from "./connectors.ts";

export interface CuratedPluginBundle {
  id: string;
  icon: string;
  titleKey: string;
  descKey: string;
  badgeKey: string;
  includesKey: string;
  /** Which sign-in its server or tool needs. */
  oauthId?: string;
  mcpServers: readonly { name: string; target: ServerTarget }[];
  skillId: string;
}

function bundle(
  id: string,
  icon: string,
  name: string,
  badgeKey: string,
  server: string | { name: string; target: ServerTarget } | undefined,
  skillId: string,
  oauthId?: string,
): CuratedPluginBundle {
  const mcpServers =
    typeof server === "string"
      ? [{ name: server, target: connectorTarget(server) as ServerTarget }]
      : server
        ? [server]
        : [];
  return {
    id,
    icon,
    titleKey: `plugins.bundle.${name}.title`,
    descKey: `plugins.bundle.${name}.desc`,
    includesKey: `plugins.bundle.${name}.includes`,
    badgeKey,
    mcpServers,
    skillId,
    ...(oauthId && { oauthId }),
  };
}

const google = "mcp.badge.googleOfficial";
const web = "plugins.badge.webAndDesign";
const xcode = {
  name: "xcodebuild",
  target: { command: "npx", args: ["-y", "xcodebuildmcp@latest", "mcp"] },
};

/** Tool servers together with a skill that tells agents how to use them. */
export const CURATED_PLUGIN_BUNDLES: readonly CuratedPluginBundle[] = [
  bundle(
    "chrome-devtools-suite",
    "globe",
    "chromeDevtools",
    google,
    "chrome-devtools",
    "chrome-devtools-automation",
  ),
  bundle("firebase-suite", "layers", "firebase", google, "firebase", "firebase-fullstack"),
  bundle(
    "gemini-api-suite",
    "sparkle",
    "geminiApi",
    google,
    "gemini-api-docs",
    "gemini-api-developer",
  ),
  bundle(
    "google-workspace-suite",
    "folder",
    "googleWorkspace",
    google,
    undefined,
    "google-workspace-drive",
    "google-workspace",
  ),
  bundle(
    "apple-xcode-suite",
    "laptop",
    "appleXcode",
    "plugins.badge.appleXcode",
    xcode,
    "swiftui-apple-development",
  ),
  bundle(
    "frontend-design-suite",
    "sidebar",
    "frontendDesign",
    web,
    "figma",
    "frontend-design-to-code",
    "figma",
  ),
  bundle(
    "notion-workspace-suite",
    "file",
    "notionWorkspace",
    web,
    "notion",
    "notion-knowledge-workspace",
    "notion",
  ),
  bundle(
    "supabase-postgres-suite",
    "layers",
    "supabasePostgres",
    "plugins.badge.securityAndEng",
    "supabase",
    "supabase-postgres-engineering",
    "supabase",
  ),
];
