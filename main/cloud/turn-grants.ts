import { parseAddress } from "@zundra/protocol/addresses";
import { settings } from "@zundra/protocol/settings";

/** An address of the workspace service, and what opens it while a turn runs on this computer. */
export interface TurnGrant {
  url: string;
  token: string;
}

const kinds = {
  /** For the turn's model, and for tools that work in the cloud. */
  turn: { path: "/internal/desktop/turn", prefix: settings.agents.desktopTurnGrantPrefix },
  /** For the files and commands of a project that lies in the cloud. */
  workspace: {
    path: "/internal/sandbox/workspace-tools",
    prefix: settings.agents.workspaceToolsGrantPrefix,
  },
};

/** Whether the grant leads to the service itself: what it is sent is the user's. */
export function isTurnGrant(
  kind: keyof typeof kinds,
  grant: TurnGrant | undefined,
  origin: string,
): grant is TurnGrant {
  const { path, prefix } = kinds[kind];
  if (!grant || origin === "") return false;
  return parseAddress(grant.url)?.href === origin + path && grant.token.startsWith(prefix);
}
