import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { LocalAccounts } from "../../main/workbench/accounts/testing/local-accounts.ts";
import { launchBrowser } from "../headless-browser.ts";
import { buildSignInPages } from "./sign-in-pages.ts";

let pageFolder: string;
let browser: Browser;
let accounts: LocalAccounts;
beforeAll(async () => {
  pageFolder = mkdtempSync(join(tmpdir(), "sign-in-pages-"));
  await buildSignInPages(pageFolder);
  browser = await launchBrowser();
  accounts = new LocalAccounts({ pageFolder });
});
afterAll(async () => {
  await browser.close();
  await accounts.close();
  rmSync(pageFolder, { recursive: true, force: true });
});

async function signIn(page: Page, name: string) {
  await page.getByLabel("Your name").fill(name);
  await page.getByRole("button", { name: "Continue" }).click();
  await page.getByRole("heading", { name: "You’re signed in" }).waitFor();
}

test("a person signs in in the browser, stays signed in, switches the account and signs out", async () => {
  const page = await browser.newPage();
  const first = await accounts.start();
  await first.identity.restore();
  await first.identity.begin();
  await page.goto(first.opened[0] ?? "");
  await page.getByText("This is a local account on this computer.").waitFor();

  await page.getByRole("button", { name: "Cancel" }).click();
  await page.getByText("Sign-in was cancelled. Try again when ready.").waitFor();
  expect(await page.getByText("Google").count()).toBe(0);
  await page.getByRole("button", { name: "Sign in to Zundra" }).click();

  await signIn(page, "Ana");
  const token = first.identity.getIdToken() ?? "";
  const { user } = await first.identity.verifyToken(token);
  expect(first.identity.getState()).toMatchObject({ status: "signed-in", user });
  expect(user.displayName).toBe("Ana");
  await page.getByRole("button", { name: "Open Zundra" }).focus();
  for (const times of [2, 3]) {
    await page.locator("button:focus").waitFor();
    await page.keyboard.press("Enter");
    await expect.poll(first.activated).toBe(times);
  }
  await first.identity.stop();

  const left: (string | undefined)[] = [];
  const second = await accounts.start({
    beforeAccountChange: async (_next, previous) => void left.push(previous?.displayName),
  });
  expect(await second.identity.restore()).toMatchObject({ status: "signed-in", user });
  await second.identity.begin();
  await page.goto(second.opened[0] ?? "");
  await signIn(page, "Ben");
  expect([second.identity.getState().user?.displayName, left]).toEqual(["Ben", ["Ana"]]);
  expect(await second.identity.signOut()).toEqual({ status: "signed-out", user: null });
  await page.close();
});

test.each(["light", "dark"] as const)("everybody can use the pages (%s)", async (colorScheme) => {
  const context = await browser.newContext({ colorScheme });
  const page = await context.newPage();
  const { identity, opened } = await accounts.start();
  await identity.begin();
  const address = opened[0] ?? "";
  const [ownPage = ""] = address.split("?");
  for (const shown of [address, ownPage, `${ownPage}?completed=1&lang=ar`]) {
    await page.goto(shown);
    await page.getByRole("heading", { level: 1 }).waitFor();
    expect(await accessibilityProblems(page)).toEqual([]);
  }
  expect(await page.locator("html").getAttribute("dir")).toBe("rtl");
  await context.close();
});
