import { EventEmitter } from "node:events";
import { join } from "node:path";
import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import type { IdentityState, IdentityUser } from "@zundra/protocol/records/identity";
import { type Settings, settings as builtSettings } from "@zundra/protocol/settings";
import type { JSONWebKeySet } from "jose";
import type { Fetch } from "../../network/system-fetch.ts";
import { GoogleOAuth } from "./google-oauth.ts";
import {
  DEFAULT_GOOGLE_OAUTH_SCOPES,
  googleScopeSatisfied,
  normalizeScopes,
} from "./google-scopes.ts";
import type { VerifiedIdentity } from "./id-token.ts";
import { isLocalProject } from "./identity-project.ts";
import { IdentityPlatform, type PlatformTokens, type ProvenAccount } from "./identity-platform.ts";
import { SessionFile } from "./session-file.ts";
import { type GoogleGrant, type SessionRecord, sessionRecord } from "./session-record.ts";
import { SharedWork } from "./shared-work.ts";
import { SignInFlow } from "./sign-in-flow.ts";
import { SignInRequiredError } from "./sign-in-required.ts";

export { GOOGLE_WORKSPACE_SCOPES } from "./google-scopes.ts";
export { verifyFirebaseIdentity } from "./id-token.ts";
export { DEFAULT_GOOGLE_OAUTH_SCOPES, googleScopeSatisfied };

/** An ID token is renewed when it has less time left than this. */
const renewalMs = 5 * 60_000;
const retryMs = 5_000;
const googleRenewalMs = 60_000;

export interface DesktopIdentityOptions {
  /** The folder that keeps the session. */
  home: string;
  /** The sign-in configuration; it must fit the identity project of `settings`. */
  configPath: string;
  /** The files of the sign-in page. */
  browserDirectory: string;
  fetchImpl: Fetch;
  /** Opens an address in the user's own browser. */
  openExternal: (address: string) => Promise<void>;
  /** Brings the program to the front. */
  activate: () => void;
  /** Id of the language that the program speaks. */
  language: () => string;
  /** Ends what belongs to the previous user before another one is signed in. */
  beforeAccountChange?: (next: IdentityUser, previous: IdentityUser | null) => Promise<void>;
  settings?: Pick<Settings, "identity" | "google">;
  /** Replaces the keys that the identity platform publishes. */
  signingKeys?: JSONWebKeySet;
  /** Replaces the hosted page that signs in for programs without a Google client; `null` for none. */
  hostedAuthBridgeUrl?: string | null;
}

/** Who is signed in. The tokens that prove it stay in here and in one file of the user's. */
export class DesktopIdentity extends EventEmitter<{ changed: [IdentityState] }> {
  readonly #options: DesktopIdentityOptions;
  readonly #settings: Pick<Settings, "identity" | "google">;
  readonly #platform: IdentityPlatform;
  readonly #google: GoogleOAuth;
  readonly #file: SessionFile;
  readonly #renewals = new SharedWork<void>();
  readonly #googleRenewals = new SharedWork<string>();
  #state: IdentityState = { status: "checking", user: null };
  #session: SessionRecord | null = null;
  #flow: SignInFlow | null = null;
  /** Grows with every cancellation; what began before must change nothing any more. */
  #generation = 0;
  #stopped = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: DesktopIdentityOptions) {
    super();
    const { settings = builtSettings, configPath, fetchImpl: fetch, signingKeys } = options;
    this.#options = options;
    this.#settings = settings;
    this.#platform = new IdentityPlatform({ settings, configPath, fetch, signingKeys });
    this.#google = new GoogleOAuth(
      settings.google,
      fetch,
      () => this.#platform.configuration().googleClient,
    );
    this.#file = new SessionFile(join(options.home, "account-session.json"));
  }

  /** Whether accounts are this computer's own. */
  get local(): boolean {
    return isLocalProject(this.#settings);
  }

  /** Whether signing in is possible at all. */
  get configured(): boolean {
    try {
      return Boolean(this.#platform.configuration());
    } catch {
      return false;
    }
  }

  get signedIn(): boolean {
    return this.hasActiveSession && (this.#state.expiresAt ?? 0) > Date.now();
  }

  /** Whether an account is signed in, even if its token has expired. */
  get hasActiveSession(): boolean {
    return this.#session !== null && this.#state.status === "signed-in";
  }

  getState(): IdentityState {
    return structuredClone(this.#state);
  }

  /** The token as it is; when it is about to expire, a new one is fetched in the background. */
  getIdToken(): string | null {
    if (!this.hasActiveSession) return null;
    if (this.#expiresSoon) this.#renew().catch(() => {});
    return this.#session?.idToken ?? null;
  }

  /** A token that lasts for a while. */
  async refreshIdToken(force = false): Promise<string | null> {
    if (!this.hasActiveSession) return null;
    if (force || this.#expiresSoon) await this.#renew();
    return this.#session?.idToken ?? null;
  }

  verifyToken(token: string): Promise<VerifiedIdentity> {
    return this.#platform.verify(token);
  }

  async requireSignedIn(): Promise<void> {
    if (this.#state.status !== "signed-in") throw new SignInRequiredError();
    if (!this.signedIn) await this.#renew();
    if (!this.signedIn) throw new SignInRequiredError();
  }

  setEntitlements(entitlements: EntitlementSummary | null): void {
    const { status, user } = this.#state;
    if (status !== "signed-in") return;
    if (entitlements && user && entitlements.firebaseUid !== user.uid) return;
    this.#publish({ ...this.#state, ...(entitlements ? { entitlements } : {}) });
  }

  hasGoogleScopes(scopes: string | readonly string[]): boolean {
    const granted = new Set(this.#session?.googleScopes ?? this.#state.googleScopes);
    return normalizeScopes(scopes).every((scope) => googleScopeSatisfied(granted, scope));
  }

  async getGoogleAccessToken(scopes: string | readonly string[] = []): Promise<string> {
    await this.requireSignedIn();
    if (!this.hasGoogleScopes(scopes)) {
      throw new Error("Connect your Google Workspace permissions in Zundra before continuing.");
    }
    if (!this.#session) throw new SignInRequiredError();
    const { uid, googleAccessToken, googleRefreshToken, googleExpiresAt } = this.#session;
    const isFresh = (googleExpiresAt ?? Infinity) > Date.now() + googleRenewalMs;
    if (googleAccessToken && isFresh) return googleAccessToken;
    if (!googleRefreshToken) {
      throw new Error("Sign in with Google again to refresh your Google Workspace access.");
    }
    return this.#googleRenewals.run(uid, () => this.#renewGoogleAccess(uid, googleRefreshToken));
  }

  /** Opens the browser to sign in, or to be granted more by Google. */
  async begin(
    provider?: "google" | "apple",
    extraScopes: string | readonly string[] = [],
  ): Promise<IdentityState> {
    this.#platform.configuration();
    const ending = this.cancel(false);
    this.#stopped = false;
    this.#platform.warmKeys();
    const flow = this.#newFlow(normalizeScopes(extraScopes));
    this.#flow = flow;
    await ending;
    try {
      await flow.open();
      if (this.#flow !== flow) {
        await flow.close();
        return this.getState();
      }
      if (!this.signedIn) this.#publish({ status: "signing-in", user: null });
      await this.#options.openExternal(flow.address(provider));
    } catch (cause) {
      if (this.#flow === flow) await this.cancel();
      throw new Error("The browser sign-in page could not be opened.", { cause });
    }
    return this.getState();
  }

  /** Ends the sign-in in the browser. Who is signed in stays so. */
  async cancel(notify = true): Promise<IdentityState> {
    this.#generation += 1;
    const flow = this.#flow;
    this.#flow = null;
    if (notify && !this.signedIn) this.#publish({ status: "signed-out", user: null });
    await flow?.close();
    return this.getState();
  }

  async signOut(): Promise<IdentityState> {
    const ending = this.cancel(false);
    clearTimeout(this.#timer);
    this.#session = null;
    try {
      this.#file.remove();
      this.#publish({ status: "signed-out", user: null });
    } catch (error) {
      const message = "Changed account data was preserved. Sign-in needs attention.";
      this.#publish({ status: "signed-out", user: null, error: message });
      throw error;
    } finally {
      await ending;
    }
    return this.getState();
  }

  /** Signs in whoever was signed in when the program ended. */
  async restore(): Promise<IdentityState> {
    this.#stopped = false;
    const isCurrent = this.#watch();
    this.#platform.warmKeys();
    try {
      this.#session = this.#file.read();
      if (this.#session) await this.#resume(this.#session, isCurrent);
      else this.#publish({ status: "signed-out", user: null });
    } catch {
      const error = "Your saved session could not be restored. Sign in again.";
      if (isCurrent()) this.#publish({ status: "signed-out", user: null, error });
    }
    return this.getState();
  }

  /** Ends everything that goes on. `restore` and `begin` start again. */
  async stop(): Promise<void> {
    this.#stopped = true;
    clearTimeout(this.#timer);
    await this.cancel(false);
    await Promise.all([this.#renewals.ended(), this.#googleRenewals.ended()]);
  }

  get #expiresSoon(): boolean {
    return (this.#state.expiresAt ?? 0) <= Date.now() + renewalMs;
  }

  /** Gives a test of whether work that begins now may still change anything. */
  #watch(): () => boolean {
    const generation = this.#generation;
    return () => generation === this.#generation && !this.#stopped;
  }

  /** Replaces the state. Scopes and entitlements go along with the account that they belong to. */
  #publish(next: IdentityState): void {
    const { user, entitlements } = this.#state;
    this.#state = structuredClone(next);
    if (next.status === "signed-in") {
      const scopes = normalizeScopes(next.googleScopes ?? this.#session?.googleScopes);
      if (scopes.length > 0) this.#state.googleScopes = scopes;
      else delete this.#state.googleScopes;
      if (entitlements && user?.uid === next.user?.uid) this.#state.entitlements ??= entitlements;
    }
    this.emit("changed", this.getState());
  }

  #publishSignedIn({ user, expiresAt }: VerifiedIdentity): void {
    this.#publish({ status: "signed-in", user, expiresAt });
    this.#schedule();
  }

  /** Makes a proven account the program's session. */
  #adopt(account: ProvenAccount, grant?: GoogleGrant): void {
    this.#save(sessionRecord(account.tokens, this.#session, grant));
    this.#publishSignedIn(account);
  }

  #save(record: SessionRecord): void {
    this.#file.save(record);
    this.#session = record;
  }

  async #resume(session: SessionRecord, isCurrent: () => boolean): Promise<void> {
    const verified = await this.#platform.verify(session.idToken).catch(() => undefined);
    if (!isCurrent()) return;
    if (verified?.user.uid === session.uid) this.#publishSignedIn(verified);
    else await this.#renew();
  }

  async #renew(): Promise<void> {
    const session = this.#session;
    if (!session || this.#stopped) throw new SignInRequiredError();
    await this.#renewals.run(session.uid, async () => {
      const isCurrent = this.#watch();
      const account = await this.#platform.renew(session.refreshToken, session.uid);
      if (!isCurrent() || this.#session?.uid !== session.uid) throw new SignInRequiredError();
      this.#adopt(account);
    });
  }

  async #renewGoogleAccess(uid: string, refreshToken: string): Promise<string> {
    const isCurrent = this.#watch();
    const grant = await this.#google.renewAccess(refreshToken);
    const session = this.hasActiveSession && isCurrent() ? this.#session : null;
    if (session?.uid !== uid) throw new SignInRequiredError();
    const renewed = sessionRecord(session, session, grant);
    this.#save(renewed);
    this.#publish({ ...this.#state, googleScopes: renewed.googleScopes });
    return grant.accessToken;
  }

  #schedule(): void {
    const { expiresAt } = this.#state;
    if (!this.#session || expiresAt === undefined || this.#stopped) return;
    this.#wait(Math.max(1000, expiresAt - renewalMs - Date.now()), () => void this.#renewInTime());
  }

  #wait(delayMs: number, then: () => void): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(then, delayMs).unref();
  }

  async #renewInTime(): Promise<void> {
    try {
      await this.#renew();
    } catch {
      if (!this.hasActiveSession || this.#stopped) return;
      const error = "Your session needs attention. Sign in again to continue.";
      if (this.signedIn) this.#wait(retryMs, () => this.#schedule());
      else this.#publish({ status: "signed-out", user: null, error });
    }
  }

  #newFlow(extraScopes: readonly string[]): SignInFlow {
    const { browserDirectory, hostedAuthBridgeUrl, activate } = this.#options;
    const granted = this.#session?.googleScopes ?? [];
    const flow: SignInFlow = new SignInFlow({
      settings: this.#settings,
      platform: this.#platform,
      google: this.#google,
      pageFolder: browserDirectory,
      relayAddress: hostedAuthBridgeUrl,
      scopes: normalizeScopes([...DEFAULT_GOOGLE_OAUTH_SCOPES, ...granted, ...extraScopes]),
      incremental: extraScopes.length > 0,
      language: requestedLanguage(this.#options.language()),
      signedInEmail: () => this.#state.user?.email ?? undefined,
      complete: (tokens, grant) => this.#completeSignIn(flow, tokens, grant),
      activate,
      timeIsUp: () => {
        if (this.#flow === flow) void this.cancel();
      },
    });
    return flow;
  }

  async #completeSignIn(
    flow: SignInFlow,
    tokens: PlatformTokens,
    grant: GoogleGrant | undefined,
  ): Promise<void> {
    const checkCurrent = () => {
      if (this.#flow !== flow) throw new SignInRequiredError();
    };
    const { user } = await this.#platform.verify(tokens.idToken);
    const account = await this.#platform.renew(tokens.refreshToken, user.uid);
    checkCurrent();
    const previous = this.#state.user;
    if (previous?.uid !== user.uid) {
      await this.#options.beforeAccountChange?.(account.user, previous);
      checkCurrent();
    }
    this.#file.makeRoom();
    this.#adopt(account, grant);
  }
}

/** The page takes only what may be a language's id; with none it follows the browser. */
function requestedLanguage(language: string): string {
  const id = language.trim();
  return id !== "system" && /^[a-z\d-]{2,16}$/i.test(id) ? id : "";
}
