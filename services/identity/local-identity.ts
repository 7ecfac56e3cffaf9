import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { join } from "node:path";
import type { Settings } from "@zundra/protocol/settings";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { replaceFile } from "@zundra/system/replace-file";
import { readBody } from "@zundra/system/request-body";
import { AccountTokens } from "./account-tokens.ts";
import { loadKeyMaterial } from "./key-material.ts";
import { Refusal } from "./refusal.ts";
import { SignInCodes } from "./sign-in-codes.ts";
import { SignInPage } from "./sign-in-page.ts";
import { type ProgramClient, TokenEndpoints } from "./token-endpoints.ts";

/** The service as an identity project. Its names can't belong to anybody else. */
const project = {
  projectId: "zundra-local",
  projectNumber: "1",
  webAuthDomain: "identity.zundra.invalid",
  issuerPrefix: "https://identity.zundra.invalid/",
};

const maximumBodyBytes = 64 * 1024;

export interface LocalIdentityOptions {
  /** The program's folder; the service keeps its keys in a private folder of its own in there. */
  home: string;
  /** The built sign-in pages. */
  pageFolder: string;
  /** What it can grant: by default nothing of Google's, since there is no Google behind it. */
  scopes?: readonly string[];
}

/** What a program has to know of an identity project to use its accounts. */
export interface IdentityProject {
  settings: Pick<Settings, "identity" | "google">;
  configPath: string;
}

const secret = () => randomBytes(32).toString("base64url");

/**
 * Stands in for the identity platform, and for Google's sign-in, while no identity project is
 * configured. An account is a name on this computer; programs get tokens for it like for any other.
 */
export class LocalIdentity {
  readonly #home: string;
  readonly #client: ProgramClient = { id: "zundra", secret: secret(), apiKey: `AIza${secret()}` };
  readonly #endpoints: TokenEndpoints;
  readonly #page: SignInPage;
  #tokens: Promise<AccountTokens> | undefined;
  #server: Server | undefined;
  #port = 0;

  constructor({ home, pageFolder, scopes }: LocalIdentityOptions) {
    const codes = new SignInCodes();
    const tokens = () => this.#loadTokens();
    this.#home = home;
    this.#endpoints = new TokenEndpoints(this.#client, codes, tokens);
    this.#page = new SignInPage({
      folder: pageFolder,
      clientId: this.#client.id,
      scopes: scopes ?? ["openid", "email", "profile"],
      codes,
      tokens,
    });
  }

  async start({ identity, google }: IdentityProject["settings"]): Promise<IdentityProject> {
    const configPath = this.#writeConfiguration();
    const server = createServer((request, response) => void this.#serve(request, response));
    // When it starts again it keeps its port, since others know it by then.
    this.#port = await listenOnLoopback(server, { port: this.#port });
    this.#server = server;
    const origin = this.#origin;
    const services = {
      keySetAddress: `${origin}/keys`,
      tokenOrigin: origin,
      toolkitOrigin: origin,
    };
    const googleServices = {
      authorizationAddress: `${origin}/authorize`,
      tokenAddress: `${origin}/token`,
    };
    return {
      configPath,
      settings: {
        identity: { ...identity, ...project, ...services },
        google: { ...google, ...googleServices },
      },
    };
  }

  async stop(): Promise<void> {
    const server = this.#server;
    if (!server) return;
    this.#server = undefined;
    await closeServer(server);
  }

  get #origin(): string {
    return `http://127.0.0.1:${this.#port}`;
  }

  #privateFolder(): string {
    return privateRuntimeDirectory(this.#home, ["identity"]);
  }

  /** The program's registration, new with every service: no account depends on it. */
  #writeConfiguration(): string {
    const configPath = join(this.#privateFolder(), "account-auth.json");
    const configuration = {
      projectId: project.projectId,
      authDomain: project.webAuthDomain,
      apiKey: this.#client.apiKey,
      appId: `1:${project.projectNumber}:web:local`,
      googleClientId: this.#client.id,
      googleClientSecret: this.#client.secret,
    };
    replaceFile(configPath, JSON.stringify(configuration));
    return configPath;
  }

  /** Made when first needed, since new keys take a moment. A failure is not for good. */
  #loadTokens(): Promise<AccountTokens> {
    const load = async () =>
      new AccountTokens(await loadKeyMaterial(this.#privateFolder()), project);
    this.#tokens ??= load().catch((error: unknown) => {
      this.#tokens = undefined;
      throw error;
    });
    return this.#tokens;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader("Cache-Control", "no-store");
    response.setHeader("X-Content-Type-Options", "nosniff");
    try {
      // The name of a foreign page could be made to lead here, but it would still show.
      if (`http://${request.headers.host}` !== this.#origin) throw new Refusal("Wrong address.");
      await this.#route(request, response, new URL(request.url ?? "", this.#origin));
    } catch (error) {
      if (response.headersSent) return;
      const message = error instanceof Refusal ? error.message : "The request was not understood.";
      response.writeHead(400, { "Content-Type": "text/plain; charset=utf-8" }).end(message);
    }
  }

  async #route(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const { pathname, searchParams: query } = url;
    if (request.method === "GET") {
      if (pathname === "/authorize") return this.#page.show(response, query);
      if (pathname.startsWith("/assets/")) return this.#page.showAsset(response, pathname.slice(8));
      if (pathname === "/keys") return sendJson(response, (await this.#loadTokens()).keySet);
    }
    if (request.method === "POST") {
      const body = (await readBody(request, maximumBodyBytes)).toString();
      const form = new URLSearchParams(body);
      if (pathname === "/authorize") {
        if (request.headers.origin !== this.#origin) throw new Refusal("Wrong address.");
        const location = await this.#page.decide(form, query);
        return void response.writeHead(303, { Location: location }).end();
      }
      const apiKey = query.get("key");
      if (pathname === "/token") return sendJson(response, await this.#endpoints.grant(form));
      if (pathname === "/v1/token") {
        return sendJson(response, await this.#endpoints.renewSession(form, apiKey));
      }
      if (pathname === "/v1/accounts:signInWithIdp") {
        return sendJson(response, await this.#endpoints.signIn(body, apiKey));
      }
    }
    throw new Refusal("There is nothing here.");
  }
}

function sendJson(response: ServerResponse, value: object): void {
  response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify(value));
}
