import type { Appearance } from "@zundra/protocol/records/preferences";
import { NewestRequest } from "../newest-request.ts";
import { isAppearance, readStoredAppearance } from "../settings/appearance.ts";
import type { Identity, WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { SnapshotPatch, WorkspaceState } from "../workspace-state.ts";

/** What the page's address asks for. */
export interface BootOptions {
  module?: unknown;
  chat?: string;
  appearance?: Appearance;
}

export interface StartUpOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  /** Subscribes to all that the page must hear of, once. */
  listen: () => void;
  /** Gets what an account's workspace consists of. */
  loadWorkspace: (options: BootOptions) => Promise<void>;
  /** What a page shows before anybody has used it. */
  firstSnapshot: () => WorkspaceSnapshot;
  /** The page can be used now. */
  loaded: () => void;
  /** Drops what the families keep for the account that is leaving. */
  forgetAccount: () => void;
  notifyError: (error: unknown) => void;
}

type RuntimeStatus = WorkspaceSnapshot["coreSetup"];

/**
 * Brings the page from its first snapshot to a loaded workspace, and back when the account leaves.
 * What is pushed meanwhile is newer than what is still being read.
 */
export class StartUp {
  readonly #options: StartUpOptions;
  readonly #identityReads = new NewestRequest();
  readonly #runtimeReads = new NewestRequest();
  readonly #loads = new NewestRequest();
  #booting: Promise<void> | undefined;
  #bootOptions: BootOptions = {};
  /** The identity has been read: from now on a sign-in loads the workspace. */
  #knowsIdentity = false;
  #loading: Promise<void> | undefined;

  constructor(options: StartUpOptions) {
    this.#options = options;
  }

  /** Starts the page once; later calls wait for the same start. */
  readonly boot = (options: BootOptions = {}): Promise<void> => {
    this.#booting ??= this.#initialize(options);
    return this.#booting;
  };

  readonly identityChanged = (identity: Identity): void => {
    const { state, firstSnapshot, forgetAccount } = this.#options;
    if (state.isClosed) return;
    this.#identityReads.overtake();
    const before = state.getSnapshot();
    const leaves = isAccountLeaving(before.identity, identity);
    if (leaves) {
      this.#loads.overtake();
      this.#loading = undefined;
      forgetAccount();
    }
    state.commit({ ...(leaves && withoutAccount(before, firstSnapshot())), identity });
    this.#loadWhenReady();
  };

  readonly runtimeChanged = (coreSetup: RuntimeStatus): void => {
    this.#runtimeReads.overtake();
    this.#options.state.commit({ coreSetup });
    if (coreSetup.phase === "ready") this.#loadWhenReady();
  };

  async #initialize(options: BootOptions): Promise<void> {
    const { state, listen } = this.#options;
    this.#bootOptions = options;
    if (options.appearance) state.commit(withAppearance(state, options.appearance));
    listen();
    await Promise.all([this.#readWindow(), this.#readRuntime(), this.#readIdentity()]);
    this.#knowsIdentity = true;
    if (this.#isSignedIn) await this.#loadOnce();
  }

  async #readWindow(): Promise<void> {
    const { api, state } = this.#options;
    if (!api?.app?.windowState) return;
    const { active } = await api.app.windowState().catch(() => ({ active: false }));
    state.commit({ windowActive: active });
  }

  async #readRuntime(): Promise<void> {
    const { api, state } = this.#options;
    if (!api?.runtime?.status) return;
    const isNewest = this.#runtimeReads.begin();
    const coreSetup = await api.runtime.status().catch((): RuntimeStatus => runtimeUnavailable);
    if (isNewest()) state.commit({ coreSetup });
  }

  async #readIdentity(): Promise<void> {
    const { api, state } = this.#options;
    if (!api?.identity) return;
    const isNewest = this.#identityReads.begin();
    try {
      const identity = await api.identity.status?.();
      if (!identity) throw new Error("The page can't ask who is signed in.");
      if (!isNewest()) return;
      const { appearance } = identity;
      // The program leaves the choice to the page, and the page has one.
      const isOwn = appearance === "system" && readStoredAppearance() !== undefined;
      const isTold = isAppearance(appearance) && !isOwn;
      state.commit({ identity, ...(isTold && withAppearance(state, appearance)) });
    } catch {
      if (isNewest()) state.commit({ identity: identityUnavailable });
    }
  }

  get #isSignedIn(): boolean {
    const { api, state } = this.#options;
    return !api?.identity || state.getSnapshot().identity.status === "signed-in";
  }

  #loadWhenReady(): void {
    if (this.#knowsIdentity && this.#isSignedIn) void this.#loadOnce();
  }

  /** Loads the workspace of an account once, however many things ask for it. */
  #loadOnce(): Promise<void> {
    this.#loading ??= this.#load();
    return this.#loading;
  }

  /** What can't be loaded is told; the page opens all the same. */
  async #load(): Promise<void> {
    const { state, loadWorkspace, loaded, notifyError } = this.#options;
    const isSameAccount = this.#loads.begin();
    const failure: unknown = await loadWorkspace(this.#bootOptions).catch((error) => error);
    if (!isSameAccount()) return;
    if (failure) notifyError(failure);
    state.commit({ initialized: true });
    loaded();
  }
}

const runtimeUnavailable: RuntimeStatus = {
  phase: "failed",
  error: "Workspace setup is unavailable. Reopen Zundra to try again.",
};

const identityUnavailable: Identity = {
  status: "signed-out",
  user: null,
  configured: false,
  error: "Account sign-in is unavailable. Reopen Zundra and try again.",
};

function withAppearance(state: WorkspaceState, appearance: Appearance): SnapshotPatch {
  const { settings } = state.getSnapshot();
  return { settings: { ...settings, preferences: { ...settings.preferences, appearance } } };
}

function isAccountLeaving(before: Identity, now: Identity): boolean {
  if (before.status !== "signed-in") return false;
  return now.status !== "signed-in" || before.user?.uid !== now.user?.uid;
}

/** The page as nobody has used it yet, with what belongs to the program and not to an account. */
function withoutAccount(now: WorkspaceSnapshot, first: WorkspaceSnapshot): SnapshotPatch {
  const { coreSetup, windowActive, settings } = now;
  const { appearance, language } = settings.preferences;
  const cleared = Object.fromEntries(Object.keys(now).map((field) => [field, undefined]));
  return {
    ...cleared,
    ...first,
    coreSetup,
    windowActive,
    settings: {
      ...first.settings,
      preferences: { ...first.settings.preferences, appearance, language },
    },
  };
}
