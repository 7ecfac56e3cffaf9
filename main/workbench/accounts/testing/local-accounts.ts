import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import {
  type IdentityProject,
  LocalIdentity,
  type LocalIdentityOptions,
} from "../../../../services/identity/local-identity.ts";
import { DesktopIdentity, type DesktopIdentityOptions } from "../desktop-identity.ts";

/** An identity whose browser is this test: it goes wherever the program wants to send the user. */
export interface TestIdentity {
  identity: DesktopIdentity;
  /** What the program has opened in the browser, the last one last. */
  opened: string[];
  /** How often the program came to the front. */
  activated: () => number;
}

/** A private folder for the program, and the local identity service in it. */
export class LocalAccounts {
  readonly home = mkdtempSync(join(tmpdir(), "accounts-"));
  readonly pageFolder: string;
  readonly service: LocalIdentity;
  readonly #ends: (() => Promise<void>)[] = [];
  #project: IdentityProject | undefined;

  constructor(options: Partial<LocalIdentityOptions> = {}) {
    this.pageFolder = options.pageFolder ?? this.home;
    this.service = new LocalIdentity({ home: this.home, pageFolder: this.pageFolder, ...options });
  }

  async project(): Promise<IdentityProject> {
    this.#project ??= await this.service.start(settings);
    return this.#project;
  }

  async start(options: Partial<DesktopIdentityOptions> = {}): Promise<TestIdentity> {
    const opened: string[] = [];
    let activated = 0;
    const identity = new DesktopIdentity({
      ...(await this.project()),
      home: this.home,
      browserDirectory: this.pageFolder,
      fetchImpl: fetch,
      openExternal: async (address) => void opened.push(address),
      activate: () => void (activated += 1),
      language: () => "system",
      ...options,
    });
    this.#ends.push(() => identity.stop());
    return { identity, opened, activated: () => activated };
  }

  async close(): Promise<void> {
    for (const end of this.#ends) await end();
    await this.service.stop();
    rmSync(this.home, { recursive: true, force: true });
  }
}

/** Goes to the program's page and gives a name, as a user would. Gives the address where that ends. */
export async function signInAs(name: string, { identity, opened }: TestIdentity): Promise<string> {
  await identity.begin();
  return answerAs(name, opened.at(-1) ?? "");
}

export async function answerAs(name: string, address: string): Promise<string> {
  const question = await locationOf(address);
  const answer = await locationOf(question, {
    method: "POST",
    headers: { Origin: new URL(question).origin },
    body: new URLSearchParams({ name }),
  });
  return locationOf(answer);
}

/** The cookies of the test's browser, by the host that set them. */
export const cookies = new Map<string, string>();

/** Where an address sends the browser on to. */
export async function locationOf(address: string, request: RequestInit = {}): Promise<string> {
  const { host } = new URL(address);
  const headers = new Headers(request.headers);
  headers.set("Cookie", cookies.get(host) ?? "");
  const response = await fetch(address, { ...request, headers, redirect: "manual" });
  await response.body?.cancel();
  keepCookie(host, response.headers.get("set-cookie"));
  return new URL(response.headers.get("location") ?? "", address).href;
}

export function keepCookie(host: string, cookie: string | null | undefined): void {
  if (cookie) cookies.set(host, cookie.split(";")[0] ?? "");
}
