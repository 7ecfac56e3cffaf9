import { readFile } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { extname, join } from "node:path";
import type { AccountTokens } from "./account-tokens.ts";
import { Refusal } from "./refusal.ts";
import type { SignInCodes } from "./sign-in-codes.ts";
import { answerAddress, readQuestion } from "./sign-in-question.ts";

const contentTypes: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".css": "text/css",
  ".svg": "image/svg+xml",
};

const pageHeaders = {
  "Content-Security-Policy": [
    "default-src 'none'",
    "script-src 'self'",
    "style-src 'self'",
    "img-src 'self' data:",
    "base-uri 'none'",
    // The answer to the form leads back to the program.
    "form-action 'self' http://localhost:*",
    "frame-ancestors 'none'",
  ].join("; "),
  // Without a referrer the browser wouldn't say either that the form is our own.
  "Referrer-Policy": "same-origin",
};

export interface SignInPageOptions {
  /** The built pages. */
  folder: string;
  clientId: string;
  /** What can be granted. */
  scopes: readonly string[];
  codes: SignInCodes;
  tokens: () => Promise<AccountTokens>;
}

/** Asks for the name of the account, and sends the browser back with the answer. */
export class SignInPage {
  readonly #options: SignInPageOptions;

  constructor(options: SignInPageOptions) {
    this.#options = options;
  }

  async show(response: ServerResponse, query: URLSearchParams): Promise<void> {
    this.#question(query);
    // Better to hear now than after typing that accounts can't be used.
    await this.#options.tokens();
    await this.#sendFile(response, "local-account.html");
  }

  /** Sends one of the files that the page is made of. */
  async showAsset(response: ServerResponse, name: string): Promise<void> {
    if (!/^[\w-]+(\.[\w-]+)+$/.test(name)) throw new Refusal("There is no such file.");
    await this.#sendFile(response, join("assets", name));
  }

  /** Takes the filled-in form, and gives the address to go on to. */
  async decide(form: URLSearchParams, query: URLSearchParams): Promise<string> {
    const question = this.#question(query);
    if (form.has("cancel")) return answerAddress(question, { error: "access_denied" });
    const name = (form.get("name") ?? "").replaceAll(/[\s\p{Cc}]+/gu, " ").trim();
    if (name === "" || name.length > 100) throw new Refusal("Give a name of up to 100 letters.");
    const account = (await this.#options.tokens()).account(name);
    return answerAddress(question, { code: this.#options.codes.issue(account, question) });
  }

  #question(query: URLSearchParams): ReturnType<typeof readQuestion> {
    return readQuestion(query, this.#options.clientId, this.#options.scopes);
  }

  async #sendFile(response: ServerResponse, name: string): Promise<void> {
    const bytes = await readFile(join(this.#options.folder, name));
    const type = contentTypes[extname(name)] ?? "application/octet-stream";
    response.writeHead(200, { ...pageHeaders, "Content-Type": type }).end(bytes);
  }
}
