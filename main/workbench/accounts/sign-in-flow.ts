import type { IncomingMessage, ServerResponse } from "node:http";
import type { Settings } from "@zundra/protocol/settings";
import { BodyTooLargeError, readBody } from "@zundra/system/request-body";
import * as z from "zod";
import { normalizeScopes } from "./google-scopes.ts";
import type { IdentityPlatform, PlatformTokens } from "./identity-platform.ts";
import { isLocalProject } from "./identity-project.ts";
import { LocalhostServer } from "./localhost-server.ts";
import { OutsideSignIn, type OutsideSignInOptions, secret } from "./outside-sign-in.ts";
import { answerPageFile, pagePolicy } from "./page-files.ts";
import { type GoogleGrant, tokenSchema } from "./session-record.ts";
import { answerJson, redirect, withQuery } from "./sign-in-answers.ts";
import type { SignInConfiguration } from "./sign-in-configuration.ts";

const timeLimitMs = 8 * 60_000;
/** So that the page can still load what it shows last, and bring the program to the front. */
const farewellMs = 15_000;
const maximumResultBytes = 40_000;

export interface SignInFlowOptions extends OutsideSignInOptions {
  settings: Pick<Settings, "identity" | "google">;
  platform: IdentityPlatform;
  pageFolder: string;
  /** Makes the result the program's session, or fails. */
  complete: (tokens: PlatformTokens, grant?: GoogleGrant) => Promise<void>;
  activate: () => void;
  timeIsUp: () => void;
}

const resultSchema = z.object({
  state: z.string().optional().catch(undefined),
  idToken: tokenSchema,
  refreshToken: tokenSchema,
  googleAccessToken: z.unknown().optional(),
  googleScopes: z.unknown().optional(),
});

/**
 * One sign-in in the user's browser: a server for this browser alone, below a path that nobody else
 * is told. It takes one result and ends soon after, or when its time is up.
 */
export class SignInFlow {
  readonly #options: SignInFlowOptions;
  readonly #outside: OutsideSignIn;
  readonly #id = secret(32);
  readonly #prefix = `/auth/${this.#id}/`;
  readonly #server: LocalhostServer;
  #port = 0;
  /** The cookie of the browser that came first. */
  #browserCookie: string | undefined;
  #timer: NodeJS.Timeout | undefined;
  #stage: "open" | "completing" | "completed" | "closed" = "open";

  constructor(options: SignInFlowOptions) {
    this.#options = options;
    this.#outside = new OutsideSignIn(options);
    this.#server = new LocalhostServer((request, response) => void this.#serve(request, response));
  }

  async open(): Promise<void> {
    this.#port = await this.#server.open();
    this.#endAfter(timeLimitMs, this.#options.timeIsUp);
  }

  async close(): Promise<void> {
    this.#stage = "closed";
    clearTimeout(this.#timer);
    await this.#server.close();
  }

  /** Where the browser begins. */
  address(provider: "google" | "apple" | undefined): string {
    // There is nothing to choose from when accounts are this computer's own.
    return (
      this.#origin +
      this.#page({ provider: isLocalProject(this.#options.settings) ? "google" : provider })
    );
  }

  get #origin(): string {
    return `http://localhost:${this.#port}`;
  }

  #page(parameters: Record<string, string | undefined>): string {
    return withQuery(this.#prefix, {
      ...parameters,
      lang: this.#options.language,
      account: isLocalProject(this.#options.settings) ? "local" : undefined,
    });
  }

  #endAfter(delayMs: number, end: () => void): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(end, delayMs).unref();
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader("Cache-Control", "no-store");
    response.setHeader("X-Content-Type-Options", "nosniff");
    response.setHeader("Referrer-Policy", "no-referrer");
    // The path is taken as it came: an address parser would resolve the dots in it.
    const [path = "", query = ""] = (request.url ?? "").split(/\?(.*)/s);
    try {
      if (!this.#isForThisFlow(request)) {
        answerJson(response, 403, { error: "This sign-in request has expired." });
      } else if (!path.startsWith(this.#prefix)) {
        answerJson(response, 404, { error: "Not found" });
      } else if (!this.#isFirstBrowser(request, response)) {
        await this.#turnAway(request, response, path.slice(this.#prefix.length));
      } else {
        const name = path.slice(this.#prefix.length);
        const configuration = this.#options.platform.configuration();
        if (request.method === "GET") {
          await this.#show(response, name, new URLSearchParams(query), configuration);
        } else {
          await this.#take(request, response, name);
        }
      }
    } catch {
      if (response.headersSent) return;
      response.writeHead(400, { "Content-Type": "text/plain" });
      response.end("Sign-in request could not be completed.");
    }
  }

  #isForThisFlow({ headers, socket }: IncomingMessage): boolean {
    const isLocalPeer = ["127.0.0.1", "::ffff:127.0.0.1", "::1"].includes(
      socket.remoteAddress ?? "",
    );
    return this.#stage !== "closed" && isLocalPeer && headers.host === `localhost:${this.#port}`;
  }

  /** Other users of this computer can read the address that a browser was started with. */
  #isFirstBrowser({ headers }: IncomingMessage, response: ServerResponse): boolean {
    if (this.#browserCookie !== undefined) {
      return (headers.cookie ?? "").split("; ").includes(this.#browserCookie);
    }
    this.#browserCookie = `zundra-sign-in=${secret(32)}`;
    const scope = `Path=${this.#prefix}; HttpOnly; SameSite=Lax`;
    response.setHeader("Set-Cookie", `${this.#browserCookie}; ${scope}`);
    return true;
  }

  /** Another browser gets the page alone, which then says that it can't go on there. */
  async #turnAway({ method }: IncomingMessage, response: ServerResponse, name: string) {
    if (method === "GET" && name !== "config" && name !== "callback") {
      await this.#sendFile(response, name);
    } else {
      answerJson(response, 403, { error: "This sign-in goes on in the browser where it began." });
    }
  }

  async #sendFile(response: ServerResponse, name: string): Promise<void> {
    const { settings, pageFolder } = this.#options;
    await answerPageFile(response, pageFolder, name || "index.html", pagePolicy(settings));
  }

  async #show(
    response: ServerResponse,
    name: string,
    query: URLSearchParams,
    configuration: SignInConfiguration,
  ): Promise<void> {
    const isPage = name === "" || name === "index.html";
    const canLead = this.#outside.isPossible(configuration);
    if (name === "config") {
      const { language } = this.#options;
      answerJson(response, 200, {
        firebase: configuration.web,
        directGoogleOAuth: canLead,
        googleScopes: this.#outside.scopes,
        ...(language ? { language } : {}),
      });
    } else if (isPage && canLead && query.get("provider") === "google") {
      redirect(response, this.#wayOut(configuration, query.get("scopes")));
    } else if (name === "callback") {
      await this.#takeCode(response, query);
    } else {
      // After a failure the page may sign in by itself, and then brings no state.
      if (query.get("error")) this.#outside.forgetState();
      await this.#sendFile(response, name);
    }
  }

  #wayOut(configuration: SignInConfiguration, scopes: string | null): string {
    const wayBack = { address: this.#origin + this.#prefix, port: this.#port, id: this.#id };
    const address = new URL(this.#outside.begin(configuration, wayBack, scopes));
    // Google knows its users' language; this computer's own sign-in page has to be told.
    const { language } = this.#options;
    if (isLocalProject(this.#options.settings) && language)
      address.searchParams.set("lang", language);
    return address.href;
  }

  /** Google sends the browser back with a code, or with the reason for having none. */
  async #takeCode(response: ServerResponse, query: URLSearchParams): Promise<void> {
    if (this.#stage !== "open") {
      answerJson(response, 409, { error: "Already completed." });
      return;
    }
    const error = await this.#errorOf(query);
    redirect(response, this.#page(error ? { error } : { completed: "1" }));
    if (!error) this.#options.activate();
  }

  /** Signs in with what Google has sent. Gives nothing when that is done. */
  async #errorOf(query: URLSearchParams): Promise<"cancelled" | "failed" | undefined> {
    const error = query.get("error");
    if (error) {
      this.#outside.forgetState();
      return error === "access_denied" ? "cancelled" : "failed";
    }
    try {
      const answer = await this.#outside.exchange(query.get("code"), query.get("state"));
      const tokens = await this.#options.platform.signInWithGoogle(answer.proofs);
      await this.#complete(tokens, answer.grant);
      return undefined;
    } catch {
      return "failed";
    }
  }

  async #take(request: IncomingMessage, response: ServerResponse, name: string): Promise<void> {
    const [status, error] = await this.#answerTo(request, name);
    if (status === 413) response.setHeader("Connection", "close");
    answerJson(response, status, error ? { error } : { ok: true });
    if (!error) this.#options.activate();
  }

  /** Does what the page asks for, or says with which status and words it is refused. */
  async #answerTo(
    request: IncomingMessage,
    name: string,
  ): Promise<[status: number, error?: string]> {
    const { headers, method } = request;
    if (method !== "POST" || (name !== "complete" && name !== "focus")) {
      return [405, "Method not allowed"];
    }
    if (name === "complete" && this.#stage !== "open") return [409, "Already completed."];
    const isJson = headers["content-type"]?.startsWith("application/json");
    if (headers.origin !== this.#origin || (name === "complete" && !isJson)) {
      return [403, "Unrecognized sign-in origin."];
    }
    try {
      if (name === "complete") await this.#takeResult(await readBody(request, maximumResultBytes));
      return [200];
    } catch (error) {
      return error instanceof BodyTooLargeError
        ? [413, "Request too large"]
        : [401, "Sign-in could not be verified. Check your connection and try again."];
    }
  }

  /** The page brings the tokens of a sign-in that it or the relay has made. */
  async #takeResult(body: Buffer): Promise<void> {
    const result = resultSchema.parse(JSON.parse(body.toString()));
    if (!this.#outside.accepts(result.state)) throw new Error("The state is another one.");
    this.#outside.forgetState();
    await this.#complete(result, this.#grantOf(result));
  }

  #grantOf(result: z.infer<typeof resultSchema>): GoogleGrant | undefined {
    const { googleAccessToken, googleScopes } = result;
    if (typeof googleAccessToken !== "string" && !Array.isArray(googleScopes)) return undefined;
    return {
      accessToken: tokenSchema.safeParse(googleAccessToken).data,
      scopes: googleScopes === undefined ? this.#outside.scopes : normalizeScopes(googleScopes),
    };
  }

  async #complete(tokens: PlatformTokens, grant: GoogleGrant | undefined): Promise<void> {
    if (this.#stage !== "open") throw new Error("Another result came first.");
    this.#stage = "completing";
    try {
      await this.#options.complete(tokens, grant);
    } catch (error) {
      this.#leaveCompleting("open");
      throw error;
    }
    this.#leaveCompleting("completed");
  }

  #leaveCompleting(stage: "open" | "completed"): void {
    if (this.#stage === "closed") return;
    this.#stage = stage;
    if (stage === "completed") this.#endAfter(farewellMs, () => void this.close());
  }
}
