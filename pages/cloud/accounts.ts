import { forUser } from "@zundra/protocol/user-error";
import type { CloudAccount } from "./facade-context.ts";
import type { WorkspaceSessionClient } from "./session/session-client.ts";

interface AccountsOptions {
  connect: (uid: string) => WorkspaceSessionClient;
  /** The chat that the page was opened for. */
  chatId: string | undefined;
}

/** Begins and ends everything that belongs to a signed-in account: nothing of it reaches the next one. */
export class Accounts {
  readonly #options: AccountsOptions;
  readonly #begin: ((account: CloudAccount) => void)[] = [];
  #current: CloudAccount | undefined;
  #ends: (() => void)[] = [];
  #isDisposed = false;

  constructor(options: AccountsOptions) {
    this.#options = options;
  }

  readonly signedIn = (): CloudAccount | undefined => this.#current;

  readonly account = (): CloudAccount => {
    if (!this.#current) throw forUser("Sign in to Zundra to open your workspace.");
    return this.#current;
  };

  readonly onAccount = (begin: (account: CloudAccount) => void): void =>
    void this.#begin.push(begin);

  /** Who is signed in now; the same as before keeps everything. */
  switchTo(uid: string | undefined): void {
    if (this.#isDisposed || uid === this.#current?.uid) return;
    this.#end();
    if (uid !== undefined) this.#start(uid);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#end();
  }

  #start(uid: string): void {
    const client = this.#options.connect(uid);
    const start = client.cache.then((cache) => cache.startup(this.#options.chatId));
    start.catch(() => undefined);
    const isCurrent = () => this.#current === account;
    const account: CloudAccount = {
      uid,
      client,
      start,
      isCurrent,
      ensureCurrent: () => {
        if (!isCurrent()) throw new Error("Workspace identity changed");
      },
      onEnd: (end) => {
        if (isCurrent()) this.#ends.push(end);
        else end();
      },
    };
    this.#current = account;
    account.onEnd(() => client.dispose());
    for (const begin of this.#begin) begin(account);
    client.start();
  }

  #end(): void {
    this.#current = undefined;
    for (const end of this.#ends.splice(0).toReversed()) end();
  }
}
