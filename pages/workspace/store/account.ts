import type { WorkspaceApi } from "./workspace-api.ts";
import type { WorkspaceState } from "./workspace-state.ts";

type IdentityApi = NonNullable<WorkspaceApi["identity"]>;
type Provider = Parameters<NonNullable<IdentityApi["signIn"]>>[0];

interface AccountOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  notifyError: (error: unknown) => void;
}

/** Signing in and out. What comes of it is pushed to the page. */
export class Account {
  readonly #options: AccountOptions;

  constructor(options: AccountOptions) {
    this.#options = options;
  }

  readonly signIn = async (provider: Provider): Promise<void> => {
    const { api, state } = this.#options;
    try {
      await api?.identity?.signIn?.(provider);
    } catch {
      const error = "Sign-in could not be started. Check your connection and try again.";
      const { local } = state.getSnapshot().identity;
      const signedOut = { status: "signed-out", user: null, configured: true } as const;
      state.commit({ identity: { ...signedOut, local, error } });
    }
  };

  readonly cancelSignIn = (): Promise<void> => this.#ask((identity) => identity.cancel?.());

  readonly signOut = (): Promise<void> => this.#ask((identity) => identity.signOut?.());

  async #ask(question: (identity: IdentityApi) => Promise<unknown> | undefined): Promise<void> {
    const { api, notifyError } = this.#options;
    try {
      if (api?.identity) await question(api.identity);
    } catch (error) {
      notifyError(error);
    }
  }
}
