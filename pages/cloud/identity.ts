import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import type { WorkspaceApi } from "../workspace/store/workspace-api.ts";
import type { Accounts } from "./accounts.ts";

type IdentityGroup = NonNullable<WorkspaceApi["identity"]>;
type State = Awaited<ReturnType<NonNullable<IdentityGroup["status"]>>>;
type Changed = Omit<State, "appearance" | "appVersion">;
type Listener = (state: Changed) => void;

interface IdentityOptions {
  /** Who signs people in. */
  identity: IdentityGroup;
  accounts: Pick<Accounts, "switchTo" | "signedIn">;
  /** Resolves when what the page remembers for the account is there. */
  ready: () => Promise<void>;
  /** What is still to be done for the account. */
  beforeSignOut: readonly (() => Promise<void>)[];
}

/** So long the sign-out waits, in milliseconds: whoever leaves mustn't be held back. */
const farewell = 3000;

/** Tells the page who is signed in, once all that belongs to them can be used. */
export class Identity {
  readonly #options: IdentityOptions;
  readonly #listeners = new Set<Listener>();
  #state: Changed | undefined;
  /** Whom the page takes for signed in. */
  #toldUid: string | undefined;
  /** How often others have told who is signed in. */
  #told = 0;
  #first: Promise<State> | undefined;
  readonly #unsubscribe: (() => void) | undefined;

  constructor(options: IdentityOptions) {
    this.#options = options;
    this.#unsubscribe = options.identity.onChange?.((state) => void this.#changed(state));
    this.#first = this.#read();
    this.#first.catch(() => undefined);
  }

  get group(): IdentityGroup {
    const { signOut } = this.#options.identity;
    return {
      ...this.#options.identity,
      status: () => {
        const asked = this.#first ?? this.#read();
        this.#first = undefined;
        return asked;
      },
      ...(signOut && {
        signOut: async () => {
          await this.#finish();
          return signOut();
        },
      }),
      onChange: (listener) => {
        const own: Listener = (state) => listener(state);
        this.#listeners.add(own);
        return () => void this.#listeners.delete(own);
      },
    };
  }

  async #finish(): Promise<void> {
    const works = this.#options.beforeSignOut.map((work) => work());
    let timer: ReturnType<typeof setTimeout> | undefined;
    const patience = new Promise((over) => {
      timer = setTimeout(over, farewell);
    });
    await Promise.race([Promise.allSettled(works), patience]);
    clearTimeout(timer);
  }

  /** The page knows who is signed in. */
  get isTold(): boolean {
    const uid = this.#options.accounts.signedIn()?.uid;
    return uid !== undefined && uid === this.#toldUid;
  }

  /** What the account's plan gives, as the workspace service tells it. */
  readonly adoptEntitlements = (
    entitlements: EntitlementSummary | undefined,
    uid: string,
  ): void => {
    const state = this.#state;
    if (!entitlements || entitlements.firebaseUid !== uid || state?.user?.uid !== uid) return;
    if (JSON.stringify(entitlements) === JSON.stringify(state.entitlements)) return;
    this.#tell({ ...state, entitlements });
  };

  dispose(): void {
    this.#unsubscribe?.();
    this.#listeners.clear();
  }

  async #read(): Promise<State> {
    const { identity, ready } = this.#options;
    const told = this.#told;
    const state = await identity.status?.();
    if (!state) throw new Error("The page can't ask who is signed in.");
    if (told === this.#told) this.#apply(state);
    await ready();
    this.#toldUid = this.#state?.user?.uid;
    return { ...state, ...this.#state };
  }

  async #changed(state: Changed): Promise<void> {
    this.#told += 1;
    const told = this.#told;
    this.#apply(state);
    await this.#options.ready();
    if (told === this.#told && this.#state) this.#tell(this.#state);
  }

  #apply(state: Changed): void {
    const { accounts } = this.#options;
    const uid = state.status === "signed-in" ? state.user?.uid : undefined;
    const known = this.#state?.entitlements;
    const isKnown = uid !== undefined && !state.entitlements && known?.firebaseUid === uid;
    this.#state = isKnown ? { ...state, entitlements: known } : state;
    accounts.switchTo(uid);
  }

  #tell(state: Changed): void {
    this.#state = state;
    this.#toldUid = state.user?.uid;
    for (const listener of this.#listeners) listener(state);
  }
}
