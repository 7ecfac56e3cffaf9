import { join } from "node:path";
import type { Settings } from "@zundra/protocol/settings";
import { GoogleOAuth } from "../accounts/google-oauth.ts";
import { googleScopeSatisfied } from "../accounts/google-scopes.ts";
import type { GoogleGrant } from "../accounts/session-record.ts";
import { SharedWork } from "../accounts/shared-work.ts";
import type { GoogleClient } from "../accounts/sign-in-configuration.ts";
import {
  readGoogleWorkspaceCredentials,
  type WorkspaceGrant,
  writeGoogleWorkspaceCredentials,
} from "./workspace-grant.ts";
import { openWorkspaceSignIn, type WorkspaceSignIn } from "./workspace-sign-in.ts";

/** A token with less time left is renewed first. */
const renewalMs = 60_000;

/** What the program is to Google, and who uses it. */
export interface GoogleWorkspaceOptions {
  client: GoogleClient;
  addresses: Settings["google"];
  /** In place of Google's own services, for tests. */
  workspaceAddress?: string | undefined;
  /** Who is signed in; nothing for nobody. */
  account: () => { uid: string; email?: string | null | undefined } | undefined;
  /** What the account itself was granted when it signed in with Google; nothing where that doesn't do. */
  accountToken?: (scopes: readonly string[]) => Promise<string | undefined>;
  /** Whether that is enough for calendar, tasks and mail. */
  isIdentityWorkspaceConnected?: () => boolean;
  /** Told of each grant that lasts. */
  onGoogleWorkspaceConnected?: ((grant: WorkspaceGrant) => Promise<void>) | undefined;
}

export interface ConnectionSurroundings {
  root: string;
  /** There is a new connection. */
  onChange: () => void;
}

/**
 * The user's own documents, mail and calendar at Google. Their tokens stay in one private file and go to
 * Google alone.
 */
export class GoogleWorkspaceConnection {
  readonly #options: GoogleWorkspaceOptions | undefined;
  readonly #onChange: () => void;
  readonly #renewals = new SharedWork<string | undefined>();
  readonly #signIns = new Set<WorkspaceSignIn>();
  readonly googleWorkspaceAuthPath: string;

  /** Without options the program has no client at Google, and nothing leads there. */
  constructor(options: GoogleWorkspaceOptions | undefined, surroundings: ConnectionSurroundings) {
    this.#options = options;
    this.#onChange = surroundings.onChange;
    this.googleWorkspaceAuthPath = join(surroundings.root, "google-workspace-auth.json");
  }

  get isOffered(): boolean {
    return this.#options !== undefined;
  }

  /** Begins a sign-in; gives the address at which it goes on. */
  async connectGoogleWorkspace(): Promise<string> {
    const options = this.#options;
    const account = options?.account();
    if (!options || !account) throw new Error("Google Workspace isn’t available.");
    const { uid, email } = account;
    const signIn: WorkspaceSignIn = await openWorkspaceSignIn({
      oauth: this.#oauth(options.client),
      loginHint: email ?? undefined,
      connected: async (grant) => {
        const isCurrent = this.#signIns.has(signIn) && options.account()?.uid === uid;
        if (!isCurrent) throw new Error("Another account is signed in by now.");
        await this.#keep(uid, options, grant);
      },
      ended: () => this.#signIns.delete(signIn),
    });
    this.#signIns.add(signIn);
    return signIn.address;
  }

  isGoogleWorkspaceConnected(): boolean {
    if (this.#options?.isIdentityWorkspaceConnected?.()) return true;
    const token = this.#grant()?.token;
    return Boolean(token?.access_token || token?.refresh_token);
  }

  /** A token for all of these scopes, from whichever grant covers them. */
  readonly getGoogleAccessToken = async (scopes: readonly string[]): Promise<string | undefined> =>
    (await this.getGoogleWorkspaceAccessToken(scopes)) ??
    (await this.#options?.accountToken?.(scopes).catch(() => undefined));

  /** The same from the connection alone. Never fails. */
  async getGoogleWorkspaceAccessToken(scopes: readonly string[]): Promise<string | undefined> {
    const grant = this.#grant();
    if (!grant) return undefined;
    const granted = new Set(grant.scopes);
    const isCovered =
      granted.size === 0 || scopes.every((scope) => googleScopeSatisfied(granted, scope));
    if (!isCovered) return undefined;
    const { access_token: token, expiry } = grant.token;
    // A time that can't be read is no reason to throw a token away.
    const hasExpired = Date.parse(expiry) <= Date.now() + renewalMs;
    if (token && !hasExpired) return token;
    return this.#renewals.run(grant.uid, () => this.#renew(grant).catch(() => undefined));
  }

  /** Sign-ins that wait for the browser end. */
  async stop(): Promise<void> {
    await Promise.all([...this.#signIns].map((signIn) => signIn.close()));
  }

  #oauth(client: GoogleClient): GoogleOAuth {
    const { addresses } = this.#options!;
    return new GoogleOAuth(
      addresses,
      (...request) => fetch(...request),
      () => client,
    );
  }

  /** The grant of who is signed in. */
  #grant(): WorkspaceGrant | undefined {
    const uid = this.#options?.account()?.uid;
    if (uid === undefined) return undefined;
    const grant = readGoogleWorkspaceCredentials(this.googleWorkspaceAuthPath);
    return grant?.uid === uid ? grant : undefined;
  }

  async #keep(uid: string, options: GoogleWorkspaceOptions, answer: GoogleGrant): Promise<void> {
    const grant = {
      uid,
      token: {
        access_token: answer.accessToken ?? "",
        token_type: "Bearer",
        refresh_token: answer.refreshToken ?? "",
        expiry: expiryOf(answer),
      },
      scopes: [...answer.scopes],
      client_id: options.client.id,
      client_secret: options.client.secret,
    };
    writeGoogleWorkspaceCredentials(this.googleWorkspaceAuthPath, grant);
    if (grant.token.refresh_token) {
      // The connection here stands, whatever others make of it.
      await options.onGoogleWorkspaceConnected?.(grant).catch(() => undefined);
    }
    this.#onChange();
  }

  /** Asks as the client to which Google gave the grant. */
  async #renew(grant: WorkspaceGrant): Promise<string | undefined> {
    const { client_id: id, client_secret: secret, token } = grant;
    if (!id || !secret || !token.refresh_token) return undefined;
    const answer = await this.#oauth({ id, secret }).renewAccess(token.refresh_token);
    // The user may have connected anew meanwhile, or somebody else may be here.
    if (this.#grant()?.token.refresh_token !== token.refresh_token) return undefined;
    writeGoogleWorkspaceCredentials(this.googleWorkspaceAuthPath, {
      ...grant,
      token: { ...token, access_token: answer.accessToken, expiry: expiryOf(answer) },
      scopes: answer.scopes.length > 0 ? [...answer.scopes] : grant.scopes,
    });
    return answer.accessToken;
  }
}

const expiryOf = ({ expiresAt = Date.now() + 3_600_000 }: GoogleGrant) =>
  new Date(expiresAt).toISOString();
