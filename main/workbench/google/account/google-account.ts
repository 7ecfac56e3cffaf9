import { EventEmitter } from "node:events";
import { lstatSync } from "node:fs";
import type {
  GoogleAccountState,
  GoogleUsageRecord,
} from "@zundra/protocol/records/google-account";
import { type Clock, systemClock } from "@zundra/system/clock";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { oneByOne } from "../../../one-by-one.ts";
import { acpErrorCodes, ZundraAcpError } from "../../engine/acp/acp-error.ts";
import type { EngineProgram } from "../../engine/host.ts";
import { googlePlanLabel } from "../google-usage.ts";
import { AccountConnection } from "./account-connection.ts";
import { accountIdForEmail, type CredentialSnapshot } from "./credential.ts";
import { CredentialStore } from "./credential-store.ts";
import { deviceRuntimeHome } from "./device-runtime-home.ts";
import { type AccountStanding, SessionCopies } from "./session-copies.ts";
import { GoogleUsageCache } from "./usage-cache.ts";

export interface GoogleAccountOptions {
  /** The program's own folder. */
  root: string;
  /** Whether the engine may hold a Google credential on this system. */
  isSupported: boolean;
  /** The engine to run; nothing while none is installed. */
  resolve: () => Promise<EngineProgram | undefined>;
  /** The browser has done its part, and the user should come back. */
  onAuthenticated?: (() => void) | undefined;
  clock?: Clock;
}

const minuteMs = 60_000;
const checkHoldsMs = { connected: 55 * minuteMs, disconnected: minuteMs };
/** A credential that ends so soon is renewed before it is used. */
const expirySkewMs = 2 * minuteMs;
/** The same credential isn't renewed more often. */
const expiryRefreshMs = 5 * minuteMs;

/** Somebody has disconnected or stopped the account while a check was under way. */
class CheckCancelled extends Error {
  override name = "CheckCancelled";
}

/** What a check leaves to its end, however that comes. */
interface OpenEnds {
  connection?: AccountConnection | undefined;
  undoSignIn?: (() => void) | undefined;
}

interface Check {
  kind: "inspect" | "connect";
  outcome: Promise<GoogleAccountState>;
}

/**
 * The user's Google account, whose AI plan can pay for the engine's work. The engine signs in by itself; here is
 * only known whose account it is, what its plan has left, and which engines hold a copy of its credential.
 */
export class ZundraGoogleAccount extends EventEmitter<{ changed: [GoogleAccountState] }> {
  readonly #options: GoogleAccountOptions;
  readonly #clock: Clock;
  /** The program's own folder. */
  readonly root: string;
  readonly #credentials: CredentialStore;
  readonly #usage: GoogleUsageCache;
  readonly #copies: SessionCopies;
  readonly #serialize = oneByOne();

  #state: GoogleAccountState = { connected: false };
  #check: Check | undefined;
  /** Goes on after a sign-in, until the plan is known. */
  #hydration: Promise<void> | undefined;
  /** Engines at work on the account itself. */
  readonly #connections = new Set<AccountConnection>();
  #leaving: Promise<void> | undefined;
  /** 0 asks for a check at once. */
  #checkedAt = 0;
  /** The last check has found out whether the account is good. Where it couldn't, what was known still counts. */
  #hasAnswer = false;
  /** Nothing has been found out since the program began. */
  #isNew = true;
  #lastVersion: string | undefined;
  /** A plan that Google itself has told. */
  #provenTier: { accountId: string; tier: string } | undefined;
  /** Changes with whatever ends checks and sign-ins. */
  #generation = 0;
  /** Copies from before a disconnect are good for nothing after it. */
  #disconnects = 0;
  #isPaused = false;
  #lastRefresh = { digest: "", at: 0 };

  constructor(options: GoogleAccountOptions) {
    super();
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.root = privateRuntimeDirectory(options.root, []);
    this.#credentials = new CredentialStore(this.root, () => (this.#checkedAt = this.#clock.now()));
    this.#usage = new GoogleUsageCache(this.root, () => this.#clock.now());
    this.#copies = new SessionCopies({
      root: this.root,
      credentials: this.#credentials,
      serialize: this.#serialize,
      standing: () => this.#standing(),
      inspect: async () => {
        const engine = await options.resolve();
        const { connected } = await this.inspect();
        return connected ? engine : undefined;
      },
      accountChanged: () => {
        this.#checkedAt = 0;
        const detail = "The Google account changed. Refresh its connection before continuing.";
        this.#publish({ connected: false, detail });
      },
    });
  }

  snapshot(): GoogleAccountState {
    return { ...this.#state };
  }

  /** The id by which everything else names the account; nothing while it isn't connected. */
  identity(): string | undefined {
    const { connected, email } = this.#state;
    return connected && email ? accountIdForEmail(email) : undefined;
  }

  /** Nobody has said that it isn't; at the start of the program that isn't known at once. */
  get mayBeConnected(): boolean {
    return this.#state.connected || (this.#isNew && !this.#isPaused);
  }

  /** Looks whether the account is still good, unless that is known. */
  async inspect(): Promise<GoogleAccountState> {
    if (this.#isPaused) return this.snapshot();
    if (this.#check) return this.#check.outcome;
    if (!this.#isCheckFresh()) return this.#begin("inspect", () => this.#look(false));
    if (!this.#state.connected || !this.#lastVersion) return this.snapshot();
    const version = this.#lastVersion;
    const credential = this.#credentials.readIfSafe(version);
    if (!credential) return this.#begin("inspect", () => this.#look(false));
    if (!this.#mustRefresh(credential)) return this.snapshot();
    return this.#begin("inspect", () => this.#refresh(version, credential));
  }

  /** The same for settings, which wait for nobody: what a check finds out is told as a change. */
  async readSettingsState(): Promise<GoogleAccountState> {
    if (this.#isNew) await this.#readStored().catch(() => {});
    this.inspect().catch(() => {});
    return this.snapshot();
  }

  /** Has the user sign in, unless the account is there already. */
  async connect(): Promise<GoogleAccountState> {
    const generation = this.#generation;
    await this.#leaving?.catch(() => {});
    if (this.#check?.kind === "inspect") {
      await this.#check.outcome.catch(() => {});
      if (this.#state.connected && !this.#isPaused) return this.snapshot();
    }
    // The user has given up before it began.
    if (generation !== this.#generation) return this.snapshot();
    if (this.#check?.kind === "connect") return this.#check.outcome;
    this.#isPaused = false;
    return this.#begin("connect", () => this.#look(true));
  }

  async waitForHydration(): Promise<void> {
    await this.#hydration;
  }

  /** The quotas as last seen; nothing when they are too old. */
  readCachedUsage(accountId?: string, email?: string): GoogleUsageRecord | undefined {
    return this.#usage.read(accountId, email);
  }

  recordUsage(accountId: string, email: string, usage: GoogleUsageRecord): void {
    this.#usage.save(accountId, email, usage);
    if (this.identity() !== accountId) return;
    const { tier: _old, ...state } = this.#state;
    this.#publish({ ...state, ...this.#tierOf(accountId, usage.tier), usage });
  }

  noteTier(accountId: string, value: unknown): void {
    const tier = googlePlanLabel(value);
    if (!tier || this.identity() !== accountId) return;
    this.#provenTier = { accountId, tier };
    this.#publish({ ...this.#state, tier });
  }

  /** A turn on the account has ended well, which proves as much as a check. */
  noteVerifiedActivity(accountId: string): void {
    if (this.identity() === accountId) this.#noteCheck();
  }

  /** Lets the engine of this home use the account until the function that comes back is called. */
  prepareSession(
    home: string,
    accountId: string,
    version: string,
    isService = false,
  ): Promise<() => Promise<boolean>> {
    return this.#copies.prepare(home, accountId, version, isService);
  }

  deviceRuntimeHome(ownerRoot: string): string {
    return deviceRuntimeHome(this.root, ownerRoot);
  }

  /** From now on nobody gets the account, until the user connects it again. */
  pauseAdmission(): void {
    this.#isPaused = true;
    this.#generation += 1;
    this.#disconnects += 1;
    this.#publish({ connected: false });
  }

  /** Removes the account and every copy of its credential. */
  disconnect(): Promise<void> {
    this.#leaving ??= this.#leave().finally(() => (this.#leaving = undefined));
    return this.#leaving;
  }

  /** Ends checks, a sign-in too. The account stays. */
  async stop(): Promise<void> {
    this.#generation += 1;
    const stops = [...this.#connections].map((connection) => connection.stop());
    await Promise.allSettled(stops);
    await this.#check?.outcome.catch(() => {});
    await this.#hydration;
  }

  async #leave(): Promise<void> {
    this.pauseAdmission();
    await this.stop();
    await this.#serialize(async () => {
      this.#lastRefresh = { digest: "", at: 0 };
      this.#provenTier = undefined;
      this.#usage.forget();
      try {
        // What can't be removed is told, but holds nothing else back.
        await this.#copies.removeAll();
      } finally {
        // Last: whoever is killed before it is still connected, and can disconnect again.
        this.#credentials.remove();
      }
    });
    this.#noteCheck();
    this.#publish({ connected: false });
  }

  #begin(
    kind: Check["kind"],
    work: () => Promise<GoogleAccountState>,
  ): Promise<GoogleAccountState> {
    const outcome = work().finally(() => {
      if (this.#check === check) this.#check = undefined;
    });
    const check: Check = { kind, outcome };
    this.#check = check;
    return outcome;
  }

  /** Has the engine prove the account. Whatever goes wrong is told by the state alone. */
  async #look(isSignIn: boolean): Promise<GoogleAccountState> {
    const generation = this.#generation;
    // Only what is under way when this returns is ended here: a sign-in leaves its engine to the hydration.
    const ends: OpenEnds = {};
    const wait = async <Value>(step: Promise<Value>): Promise<Value> => {
      const value = await step;
      if (generation !== this.#generation) throw new CheckCancelled();
      return value;
    };
    try {
      return await this.#prove(isSignIn, wait, ends);
    } catch (error) {
      if (generation !== this.#generation) {
        return this.#publish({ ...this.#state, signingIn: false, checking: false });
      }
      this.#noteCheck();
      const isRefused = error instanceof ZundraAcpError && error.code === acpErrorCodes.signedOut;
      // An engine that doesn't get through to Google says nothing against the account.
      this.#hasAnswer = isSignIn || isRefused || !ends.connection;
      if (!this.#hasAnswer) return this.#publish({ ...this.#state, checking: false });
      return this.#publish({ connected: false, detail: isSignIn ? texts.signIn : texts.check });
    } finally {
      try {
        await this.#end(ends.connection);
      } finally {
        ends.undoSignIn?.();
      }
    }
  }

  async #prove(
    isSignIn: boolean,
    wait: <Value>(step: Promise<Value>) => Promise<Value>,
    ends: OpenEnds,
  ): Promise<GoogleAccountState> {
    if (isSignIn) this.#publish({ ...this.#state, checking: false, signingIn: true });
    const program = await wait(this.#options.resolve());
    if (!program) return this.#settle(isSignIn ? { detail: texts.noEngine } : {});
    const { version } = program;
    const credentials = this.#credentials;
    this.#lastVersion = version;
    const canonical = credentials.read(version);
    if (!isSignIn && !canonical) return this.#settle({});

    const home = credentials.prepareHome(version);
    if (!isSignIn && canonical) {
      if (!credentials.isCanonical(version)) credentials.writeOwn(version, canonical);
      this.#trust(canonical);
      if (!this.#state.connected) {
        this.#publish({ ...this.#state, checking: true, signingIn: false });
      }
    }
    if (!this.#options.isSupported) throw new Error(texts.platform);
    const connection = new AccountConnection(program.binary, home);
    ends.connection = connection;
    this.#connections.add(connection);
    await wait(connection.greet());

    if (isSignIn) {
      ends.undoSignIn = () => credentials.undoSignIn(version, canonical);
      await wait(connection.signIn());
      this.#options.onAuthenticated?.();
      const credential = credentials.readOwn(version);
      if (credential) {
        credentials.takeOver(version, credential);
        const state = this.#connected(credential.email);
        ends.connection = undefined;
        ends.undoSignIn = undefined;
        const hydration = this.#hydrate(connection, version, credential.email);
        this.#hydration = Promise.all([this.#hydration, hydration]).then(() => undefined);
        return state;
      }
    }
    const { sessionId, tier } = await wait(connection.openSession());
    const first = credentials.readOwn(version);
    await wait(connection.closeSession(sessionId));
    const credential = credentials.readOwn(version) ?? first;
    if (!credential) throw new ZundraAcpError(acpErrorCodes.signedOut);
    if (isSignIn) credentials.takeOver(version, credential);
    else credentials.takeOverChecked(version, credential);
    ends.undoSignIn = undefined;
    if (tier) this.#provenTier = { accountId: accountIdForEmail(credential.email), tier };
    return this.#connected(credential.email, tier);
  }

  /** Learns the plan after a sign-in, on which nobody has to wait. */
  async #hydrate(connection: AccountConnection, version: string, email: string): Promise<void> {
    const generation = this.#generation;
    const accountId = accountIdForEmail(email);
    const isCurrent = () => generation === this.#generation && this.identity() === accountId;
    try {
      const { sessionId, tier } = await connection.openSession();
      if (!isCurrent()) return;
      await this.#serialize(() => {
        const credential = isCurrent() ? this.#credentials.readOwn(version) : undefined;
        if (credential && accountIdForEmail(credential.email) === accountId) {
          this.#credentials.takeOverChecked(version, credential);
        }
      });
      this.noteTier(accountId, tier);
      await connection.closeSession(sessionId);
    } catch {
      // The account works with what the sign-in has brought.
    } finally {
      await this.#end(connection).catch(() => {});
    }
  }

  async #end(connection: AccountConnection | undefined): Promise<void> {
    if (!connection) return;
    try {
      await connection.stop();
    } finally {
      this.#connections.delete(connection);
    }
  }

  /** A credential that ends soon may have been renewed by a running turn. Only else the engine is started. */
  async #refresh(version: string, known: CredentialSnapshot): Promise<GoogleAccountState> {
    const engine = await this.#options.resolve();
    if (!engine || !lstatSync(engine.binary, { throwIfNoEntry: false })?.isFile()) {
      return this.snapshot();
    }
    const found = await this.#serialize(() => {
      const credential = this.#credentials.read(version);
      if (!credential || !this.#isOwn(credential)) return credential;
      this.#credentials.adopt(credential);
      return this.#copies.harvest(version, accountIdForEmail(credential.email), credential);
    });
    if (found?.expiresAtMs !== undefined && !this.#expiresSoon(found)) {
      this.#noteCheck();
      return this.snapshot();
    }
    this.#lastRefresh = { digest: (found ?? known).digest, at: this.#clock.now() };
    return this.#look(false);
  }

  async #readStored(): Promise<void> {
    const engine = await this.#options.resolve();
    const credential = engine && this.#credentials.read(engine.version);
    if (credential) this.#trust(credential);
  }

  /** Until a check has ended, the account that was there last is a good one. */
  #trust({ email }: CredentialSnapshot): void {
    if (this.#isNew && !this.#isPaused) this.#publish(this.#stateOf(email));
  }

  #connected(email: string, proven?: string): GoogleAccountState {
    this.#noteCheck();
    return this.#publish(this.#stateOf(email, proven));
  }

  #stateOf(email: string, proven?: string): GoogleAccountState {
    const accountId = accountIdForEmail(email);
    const usage = this.#usage.read(accountId, email);
    const tier = this.#tierOf(accountId, proven ?? usage?.tier);
    return { connected: true, email, ...tier, ...(usage && { usage }) };
  }

  #settle(more: { detail?: string }): GoogleAccountState {
    this.#noteCheck();
    return this.#publish({ connected: false, ...more });
  }

  #tierOf(accountId: string, candidate: unknown): { tier?: string } {
    const proven = this.#provenTier?.accountId === accountId ? this.#provenTier.tier : undefined;
    const tier = googlePlanLabel(candidate) ?? proven;
    return tier ? { tier } : {};
  }

  #standing(): AccountStanding {
    return {
      accountId: this.identity(),
      disconnects: this.#disconnects,
      isPaused: this.#isPaused,
    };
  }

  #isCheckFresh(): boolean {
    const isGood = this.#state.connected && this.#hasAnswer;
    const holds = isGood ? checkHoldsMs.connected : checkHoldsMs.disconnected;
    return !this.#isNew && this.#checkedAt > 0 && this.#clock.now() - this.#checkedAt < holds;
  }

  #isOwn = ({ email }: CredentialSnapshot) => accountIdForEmail(email) === this.identity();

  #expiresSoon({ expiresAtMs }: CredentialSnapshot): boolean {
    return expiresAtMs !== undefined && expiresAtMs <= this.#clock.now() + expirySkewMs;
  }

  #mustRefresh(credential: CredentialSnapshot): boolean {
    const { digest, at } = this.#lastRefresh;
    const isNew = credential.digest !== digest || this.#clock.now() - at >= expiryRefreshMs;
    return this.#isOwn(credential) && this.#expiresSoon(credential) && isNew;
  }

  #noteCheck(): void {
    this.#checkedAt = this.#clock.now();
    this.#hasAnswer = true;
    this.#isNew = false;
  }

  #publish(state: GoogleAccountState): GoogleAccountState {
    const isNew = JSON.stringify(state) !== JSON.stringify(this.#state);
    this.#state = state;
    if (isNew) this.emit("changed", this.snapshot());
    return this.snapshot();
  }
}

const texts = {
  noEngine: "Set up the Zundra runtime before connecting a Google account.",
  signIn: "Google sign-in could not complete. Retry the official login.",
  check: "Google AI subscription is unavailable. Reconnect to restore access.",
  platform: "Google subscription credential isolation is not qualified on this platform.",
};
