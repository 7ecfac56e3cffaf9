import { settings } from "@zundra/protocol/settings";
import type { Chat } from "../chats/chat.ts";
import type { Account } from "../accounts/account.ts";

const prefixes = {
  "desktop/turn": settings.agents.desktopTurnGrantPrefix,
  "sandbox/workspace-tools": settings.agents.workspaceToolsGrantPrefix,
};
type Kind = keyof typeof prefixes;

export interface Grant {
  kind: Kind;
  account: Account;
  chat: Chat;
  turnId: string;
}

/** What devices may ask of the cloud while they work on a turn. */
export class Grants {
  readonly #grants = new Map<string, Grant>();
  readonly #url: () => string;

  constructor(url: () => string) {
    this.#url = url;
  }

  give(grant: Grant): { url: string; token: string } {
    const token = prefixes[grant.kind] + crypto.randomUUID();
    this.#grants.set(token, grant);
    return { url: `${this.#url()}/internal/${grant.kind}`, token };
  }

  /** A grant ends with its turn. */
  find(token: string): Grant | undefined {
    const grant = this.#grants.get(token);
    return grant?.chat.running?.id === grant?.turnId ? grant : undefined;
  }
}
