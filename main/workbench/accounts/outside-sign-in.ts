import { randomBytes } from "node:crypto";
import type { GoogleAnswer, GoogleOAuth, GoogleQuestion } from "./google-oauth.ts";
import { normalizeScopes } from "./google-scopes.ts";
import type { SignInConfiguration } from "./sign-in-configuration.ts";

export interface OutsideSignInOptions {
  google: GoogleOAuth;
  /** The hosted page that signs in for programs without a Google client; `null` for none. */
  relayAddress: string | null | undefined;
  scopes: readonly string[];
  /** Whether more is asked for than at an ordinary sign-in. */
  incremental: boolean;
  language: string;
  signedInEmail: () => string | undefined;
}

/** Where the browser returns to: `address` ends in a slash and holds the flow's id. */
export interface WayBack {
  address: string;
  port: number;
  id: string;
}

export const secret = (bytes: number): string => randomBytes(bytes).toString("base64url");

/** Sends the browser to Google or to the relay, and knows by its state whether it comes from there. */
export class OutsideSignIn {
  readonly #options: OutsideSignInOptions;
  #scopes: readonly string[];
  #incremental: boolean;
  #question: GoogleQuestion | undefined;
  #expectedState = "";

  constructor(options: OutsideSignInOptions) {
    this.#options = options;
    this.#scopes = options.scopes;
    this.#incremental = options.incremental;
  }

  get scopes(): readonly string[] {
    return this.#scopes;
  }

  /** Whether there is anywhere to send the browser; otherwise the page signs in by itself. */
  isPossible(configuration: SignInConfiguration): boolean {
    return configuration.googleClient !== undefined || this.#relayFor(configuration) !== null;
  }

  /** Where to send the browser, to ask for these scopes too. What it was to bring before is void. */
  begin(configuration: SignInConfiguration, wayBack: WayBack, moreScopes: unknown): string {
    const scopes = normalizeScopes(moreScopes);
    if (scopes.length > 0) {
      this.#scopes = normalizeScopes([...this.#scopes, ...scopes]);
      this.#incremental = true;
    }
    this.#expectedState = secret(24);
    this.#question = {
      redirectUri: `${wayBack.address}callback`,
      scopes: this.#scopes,
      state: this.#expectedState,
      codeVerifier: secret(32),
      prompt: this.#incremental ? "consent" : "select_account",
      loginHint: this.#incremental ? this.#options.signedInEmail() : undefined,
    };
    const relay = configuration.googleClient ? null : this.#relayFor(configuration);
    return relay === null
      ? this.#options.google.questionAddress(this.#question)
      : this.#relayAddress(relay, wayBack, this.#question);
  }

  /** Whether the browser brings what it was sent for; without a journey nothing is expected. */
  accepts(state: string | undefined): boolean {
    return this.#expectedState === "" || state === this.#expectedState;
  }

  forgetState(): void {
    this.#expectedState = "";
  }

  /** Exchanges the code that came with the state. The state serves once, whatever becomes of it. */
  async exchange(code: string | null, state: string | null): Promise<GoogleAnswer> {
    const expectedState = this.#expectedState;
    this.forgetState();
    if (!code || !this.#question || expectedState === "" || state !== expectedState) {
      throw new Error("This is no answer to our question.");
    }
    return this.#options.google.exchangeCode(code, this.#question);
  }

  #relayFor({ web }: SignInConfiguration): string | null {
    if (this.#options.relayAddress !== undefined) return this.#options.relayAddress;
    const isPlaceholder = /^AIzax{20,}$/.test(web.apiKey);
    return isPlaceholder ? null : `https://${web.authDomain}/desktop-auth/`;
  }

  #relayAddress(relay: string, { port, id }: WayBack, question: GoogleQuestion): string {
    const address = new URL(relay);
    const parameters = {
      port: String(port),
      flow: id,
      state: question.state,
      scopes: question.scopes.join(" "),
      prompt: question.prompt,
      login_hint: question.loginHint,
      lang: this.#options.language,
    };
    for (const [name, value] of Object.entries(parameters)) {
      if (value) address.searchParams.set(name, value);
    }
    return address.href;
  }
}
