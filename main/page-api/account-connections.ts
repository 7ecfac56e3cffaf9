import { UserError } from "@zundra/protocol/user-error";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import type { Agents } from "../workbench/agents/agents.ts";
import type { PageCaller } from "./guard.ts";

export type AccountAgent = "codex" | "claude";

export interface AccountConnectionsOptions {
  windows: Pick<OpenWindows, "onClosed">;
  agents: Pick<Agents, "connectAccount" | "cancelAccountConnection">;
  /** Makes the agent's tool ready for the window. */
  prepare: (agent: AccountAgent, window: OpenWindow) => Promise<unknown>;
  cancelPreparation: (agent: AccountAgent, window: OpenWindow) => Promise<void>;
  openAddress: (address: string) => Promise<void>;
}

interface Connection {
  window: OpenWindow;
  isCancelled: boolean;
  /** The browser shows the page to sign in. */
  isOpened: boolean;
  done: Promise<boolean>;
}

const closed = "Account connection was closed.";

/** The sign-ins to the user's accounts with other agents: one an agent, and it belongs to a window. */
export class AccountConnections {
  readonly #options: AccountConnectionsOptions;
  readonly #connections = new Map<AccountAgent, Connection>();

  constructor(options: AccountConnectionsOptions) {
    this.#options = options;
    options.windows.onClosed((window) => {
      for (const agent of this.#connections.keys()) {
        this.cancel(window, agent).catch((error: unknown) => console.error(error));
      }
    });
  }

  /** Resolves once the browser shows the page to sign in. */
  async connect(page: PageCaller, agent: AccountAgent): Promise<boolean> {
    const { window } = page;
    const known = this.#connections.get(agent);
    if (known && known.window !== window) {
      throw new Error("Account connection is already open in another window.");
    }
    if (known && !known.isOpened) return known.done;
    if (known) {
      await this.cancel(window, agent);
      return this.connect(page, agent);
    }
    const connection: Connection = {
      window,
      isCancelled: false,
      isOpened: false,
      done: Promise.resolve(false),
    };
    this.#connections.set(agent, connection);
    connection.done = this.#open(connection, page, agent);
    return connection.done;
  }

  /** Nothing happens to a sign-in that another window has begun. */
  async cancel(window: OpenWindow, agent: AccountAgent): Promise<void> {
    const { agents, cancelPreparation } = this.#options;
    const connection = this.#connections.get(agent);
    if (connection?.window !== window) return;
    connection.isCancelled = true;
    try {
      await cancelPreparation(agent, window);
      await agents.cancelAccountConnection(agent);
      await connection.done.catch(() => undefined);
      // It may have got its name only meanwhile.
      await agents.cancelAccountConnection(agent);
    } finally {
      this.#forget(agent, connection);
    }
  }

  /** The agent has told how the sign-in went. */
  ended(agent: AccountAgent): void {
    this.#connections.delete(agent);
  }

  async #open(connection: Connection, page: PageCaller, agent: AccountAgent): Promise<boolean> {
    const { agents, prepare, openAddress } = this.#options;
    const checkWanted = () => {
      const isCurrent = this.#connections.get(agent) === connection;
      if (connection.isCancelled || !isCurrent) throw new Error(closed);
      page.checkAccount(closed);
    };
    try {
      await prepare(agent, connection.window);
      checkWanted();
      const { authUrl } = await agents.connectAccount(agent);
      checkWanted();
      if (!isSecure(authUrl)) throw new UserError("error.insecureSignIn");
      await openAddress(authUrl);
      connection.isOpened = true;
      return true;
    } catch (error) {
      this.#forget(agent, connection);
      throw error;
    }
  }

  #forget(agent: AccountAgent, connection: Connection): void {
    if (this.#connections.get(agent) === connection) this.#connections.delete(agent);
  }
}

const isSecure = (address: string) =>
  URL.canParse(address) && new URL(address).protocol === "https:";
