import { once } from "node:events";
import { createReadStream, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { extname, join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import {
  LocalAccounts,
  signInAs,
  type TestIdentity,
} from "../../main/workbench/accounts/testing/local-accounts.ts";
import { launchBrowser } from "../headless-browser.ts";
import { buildSignInPages } from "./sign-in-pages.ts";

let pageFolder: string;
/** The site of the identity project, which has the same page. */
let site: Server;
let relay: string;
let browser: Browser;
beforeAll(async () => {
  pageFolder = mkdtempSync(join(tmpdir(), "sign-in-pages-"));
  await buildSignInPages(pageFolder, "pages/sign-in/testing/identity-client-double.ts");
  browser = await launchBrowser();
  site = createServer(({ url = "" }, response) => {
    const name = new URL(url, relay).pathname.slice("/desktop-auth/".length);
    const types: Record<string, string> = { ".js": "text/javascript", ".css": "text/css" };
    response.setHeader("Content-Type", types[extname(name)] ?? "text/html");
    if (name === "config.json") response.end('{"firebase":{}}');
    else createReadStream(join(pageFolder, name || "index.html")).pipe(response);
  }).listen(0, "127.0.0.1");
  await once(site, "listening");
  relay = `http://127.0.0.1:${(site.address() as AddressInfo).port}/desktop-auth/`;
});
afterAll(async () => {
  await browser.close();
  site.close();
  rmSync(pageFolder, { recursive: true, force: true });
});

let accounts: LocalAccounts;
let context: BrowserContext;
let page: Page;
/** Ana's tokens, as the identity platform's client in the page would get them. */
let ana: { idToken: string; refreshToken: string; googleAccessToken?: string };
beforeEach(async () => {
  accounts = new LocalAccounts({ pageFolder });
  const { identity, ...rest } = await accounts.start();
  await signInAs("Ana", { identity, ...rest });
  const session = readFileSync(join(accounts.home, "account-session.json"), "utf8");
  ana = JSON.parse(session) as typeof ana;
  await identity.signOut();
  context = await browser.newContext();
  page = await context.newPage();
});
afterEach(async () => {
  await context.close();
  await accounts.close();
});

/** A program for Google's accounts that has no client of its own at Google. */
async function begin(
  hostedAuthBridgeUrl: string | null,
  provider?: "google",
): Promise<TestIdentity> {
  const project = await accounts.project();
  const configuration = JSON.parse(readFileSync(project.configPath, "utf8")) as object;
  const configPath = join(accounts.home, "web-only.json");
  writeFileSync(configPath, JSON.stringify({ ...configuration, googleClientSecret: "" }));
  const program = await accounts.start({
    configPath,
    hostedAuthBridgeUrl,
    settings: { ...project.settings, google: settings.google },
  });
  await program.identity.begin(provider);
  return program;
}

const googleButton = () => page.getByRole("button", { name: "Continue with Google" });
const status = () => page.getByRole("status");

test("in a popup: what goes wrong is said, and one more key signs in", async () => {
  const failures = ["auth/popup-blocked", "auth/popup-closed-by-user", "auth/internal-error"];
  // Google may well grant nothing.
  delete ana.googleAccessToken;
  await context.addInitScript(`globalThis.answers = ${JSON.stringify([...failures, ana])}`);
  const { identity, opened } = await begin(null);
  await page.goto(opened[0] ?? "");
  expect(await page.getByRole("button", { name: "Continue with Apple" }).isDisabled()).toBe(true);
  await googleButton().click();
  for (const message of [
    "Allow the sign-in popup, then try again.",
    "The sign-in window was closed. Try again.",
    "Sign-in could not be completed. Return to Zundra and try again.",
  ]) {
    await expect.poll(() => status().textContent()).toBe(message);
    await page.keyboard.press("Enter");
  }
  await page.getByRole("heading", { name: "You’re signed in" }).waitFor();
  expect(identity.getState()).toMatchObject({ status: "signed-in", user: { displayName: "Ana" } });
});

test("a popup that the browser blocks before the first click waits for it", async () => {
  await context.addInitScript(`globalThis.answers = ["auth/popup-blocked"]`);
  const { identity, opened } = await begin(null, "google");
  await page.goto(opened[0] ?? "");
  await expect.poll(() => page.evaluate("document.activeElement.id")).toBe("google");
  expect(await status().textContent()).toBe("");

  await identity.cancel();
  await googleButton().click();
  await expect.poll(() => status().textContent()).toContain("Return to Zundra and try again.");
});

test.each<[string, object | string | null, string, string]>([
  ["an account", {}, "You’re signed in", "Sign-in session expired"],
  ["nothing", null, "Sign-in was cancelled. Try again when ready.", "Sign-in session expired"],
  [
    "an error",
    "auth/internal-error",
    "Sign-in could not be completed. Try again.",
    "Couldn’t start sign-in",
  ],
])("through the relay, which brings back %s", async (_name, answer, message, later) => {
  const answers = [typeof answer === "object" && answer ? ana : answer];
  await context.addInitScript(`globalThis.answers = ${JSON.stringify(answers)}`);
  const { identity, opened } = await begin(relay, "google");
  await page.goto(opened[0] ?? "");
  await page.getByText(message).waitFor();
  expect(page.url()).not.toContain("zundra_auth");
  expect(identity.signedIn).toBe(message === "You’re signed in");

  // Whoever comes back to the relay later finds nothing to go on with.
  await page.goto(relay);
  await page.getByRole("heading", { name: later }).waitFor();
  const left = await page.evaluate("Object.keys(sessionStorage)");
  expect(left).toEqual(identity.signedIn ? [] : ["firebase:asked"]);
});
