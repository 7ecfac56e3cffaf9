import type { Translate } from "@zundra/localization/strings";
import type {
  Connector,
  ExtensionsSnapshot,
  ManagedToolServer,
  ToolServerStatus,
} from "@zundra/protocol/records/extensions";

/** A tool server as it is saved, and what it said of itself: at least one of them is there. */
export interface ServerView {
  name: string;
  saved?: ManagedToolServer | undefined;
  status?: ToolServerStatus | undefined;
}

export interface ShownServers {
  /** Switched on by the program's own names for them. */
  connectors: (ServerView & { connector: Connector })[];
  custom: ServerView[];
}

export const viewOfServer = (list: ExtensionsSnapshot, name: string): ServerView => ({
  name,
  saved: list.managedMcp.find((server) => server.name === name),
  status: list.mcp?.data.find((server) => server.name === name),
});

/** Without the servers of bundles, which come and go with them. */
export function shownServers(list: ExtensionsSnapshot): ShownServers {
  const { managedMcp, officialMcp, curatedPlugins } = list;
  const ofBundles = new Set(curatedPlugins.flatMap(({ mcpNames }) => mcpNames));
  const names = new Set([...managedMcp, ...(list.mcp?.data ?? [])].map(({ name }) => name));
  const custom = [...names].map((name) => viewOfServer(list, name));
  return {
    connectors: officialMcp
      .filter(({ id }) => !ofBundles.has(id))
      .map((connector) => ({ ...viewOfServer(list, connector.id), connector }))
      // Under its name the user or a plugin has something else.
      .filter(({ saved, status }) => (saved ? saved.isOffered : !status)),
    custom: custom.filter(({ saved }) => !saved?.isOffered),
  };
}

/** Without a program on this computer nothing can be started for a connector. */
export function needsProgram(
  { id, target }: Connector,
  { transport, localOnly }: ExtensionsSnapshot,
  isWeb: boolean,
): boolean {
  const isLeftOut = transport === "cloud" && localOnly?.includes(id) === true;
  return isLeftOut || (isWeb && target?.command !== undefined);
}

/** A server that only an agent knows is on. */
export const isOn = ({ saved, status }: ServerView): boolean =>
  saved ? saved.enabled : status !== undefined;

const toolCount = ({ status }: ServerView): number => Object.keys(status?.tools ?? {}).length;

/** The server lets agents in, as far as is known. */
export function isConnected(server: ServerView): boolean {
  const { saved, status } = server;
  const isSignedIn = saved?.oauthConnected || (saved?.headerKeys.length ?? 0) > 0;
  const isOpen = ["oAuth", "bearerToken"].includes(status?.authStatus ?? "");
  return isSignedIn || isOpen || toolCount(server) > 0;
}

/** Only a server that was asked can want a sign-in. */
export function needsSignIn(server: ServerView): boolean {
  const { saved, status } = server;
  const isRemote = Boolean(saved?.url ?? status?.url);
  const wasAsked = status?.authStatus !== undefined || status?.hasFailed;
  if (!isOn(server) || !isRemote || !wasAsked) return false;
  return status.authStatus === "notLoggedIn" || !isConnected(server);
}

const authTexts: Readonly<Record<string, string>> = {
  notLoggedIn: "tools.auth.notLoggedIn",
  oAuth: "tools.auth.oAuth",
  bearerToken: "tools.auth.bearerToken",
  unsupported: "tools.auth.unsupported",
};

function connectionText({ saved, status }: ServerView, t: Translate): string {
  if (status?.hasFailed) return [t("status.failed"), status.problem].filter(Boolean).join(": ");
  if (saved?.oauthConnected) return t("tools.auth.oAuth");
  if (saved && saved.headerKeys.length > 0) return t("tools.auth.bearerToken");
  return t(authTexts[status?.authStatus ?? ""] ?? "tools.connectionUnknown");
}

/** What a server has, and how agents reach it. */
export function serverText(server: ServerView, t: Translate): string {
  if (!isOn(server)) return t("tools.disabled");
  const { saved, status } = server;
  return [
    status?.tools && !status.hasFailed && t("tools.mcpTools", { count: toolCount(server) }),
    connectionText(server, t),
    saved?.envKeys.length && `env: ${saved.envKeys.join(", ")}`,
    saved?.headerKeys.length && `headers: ${saved.headerKeys.join(", ")}`,
  ]
    .filter(Boolean)
    .join(" · ");
}

/** What stands beside a connector's name; nothing as long as there is nothing to say. */
export function connectorBadge(server: ServerView, t: Translate): string | undefined {
  if (!isOn(server)) return undefined;
  const count = toolCount(server);
  if (count > 0) return t("tools.mcpTools", { count });
  const { saved, status } = server;
  if (saved?.oauthConnected || status?.authStatus === "oAuth") return t("tools.auth.oAuth");
  const hasToken = status?.authStatus === "bearerToken" || (saved?.headerKeys.length ?? 0) > 0;
  return hasToken ? t("tools.auth.bearerToken") : undefined;
}
