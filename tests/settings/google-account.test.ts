import { EventEmitter, once } from "node:events";
import type { GoogleAccountState } from "@zundra/protocol/records/google-account";
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { settingsWith } from "../doubles/main-process.ts";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

async function openAccount(page: Page) {
  await page.keyboard.press("Control+,");
  const dialog = page.getByRole("dialog", { name: "Settings" });
  await dialog.getByRole("button", { name: "Account", exact: true }).click();
  return dialog;
}

const hour = 3_600_000;

test("a Google account is connected, shows what is left of its plan, and can be let go", async () => {
  let account: GoogleAccountState = { connected: false };
  const signedIn = new EventEmitter();
  const { page, main } = await openWindow(browser, {
    fill: (_program, process) =>
      process.answer({
        "settings:read": () => ({ ...settingsWith(), googleSubscription: account }),
        "key:status": () => ({ hasKey: true, keyLoading: false, keyUnreadable: false }),
        "google-account:refresh": () => account,
        async "google-account:connect"() {
          await once(signedIn, "done");
          account = { connected: true, email: "ada@example.org", tier: "Google AI Pro" };
          return account;
        },
        "google-account:usage": () => ({
          checkedAt: new Date().toISOString(),
          tier: "Google AI Pro",
          quotas: [
            { label: "5-hour limit", remainingFraction: 0.08, resetAt: inHours(1) },
            { label: "Weekly limit", remainingFraction: 0.82, resetAt: inHours(90) },
            { label: "Google AI credits", remainingAmount: 1200 },
            { label: "Pictures", disabled: true },
          ],
        }),
        "google-account:disconnect": () => (account = { connected: false }),
      }),
  });
  const settings = await openAccount(page);
  await settings.getByRole("button", { name: "Connect Google" }).click();
  await main.tell("google-account:setup-progress", { phase: "downloading", percent: 40 });
  await settings.getByText("Preparing · 40%").waitFor();
  await main.tell("google-account:setup-progress", { phase: "signing-in" });
  await settings.getByText("Continue sign-in in your browser…").waitFor();
  signedIn.emit("done");
  await settings.getByText("ada@example.org").waitFor();
  await settings.getByText("Google AI Pro").waitFor();

  expect(main.howOften("google-account:usage")).toBe(0);
  await settings.locator("#google-billing .settings-row-main").click();
  const usage = settings.getByRole("region", { name: "Google usage" });
  await usage.getByText("8% remaining").waitFor();
  expect(await usage.getByRole("meter").count()).toBe(2);
  expect(await accessibilityProblems(page, { within: "#general-access" })).toEqual([]);
  if (process.env.PICTURES) await takePictures(page);

  // Who pays first can be changed without a mouse.
  const plan = settings.getByRole("group", { name: "Google AI subscription" });
  await plan.press("Alt+ArrowDown");
  const change = () => main.asked.find(({ channel }) => channel === "settings:update");
  const order = ["google-api", "google-subscription", "zundra-credits"];
  await expect.poll(() => change()?.args).toEqual([{ geminiAccessOrder: order }]);
  await page.locator("[data-row='google-subscription']:focus").waitFor();

  await settings.getByRole("button", { name: "Disconnect" }).click();
  await settings.getByRole("button", { name: "Connect Google" }).waitFor();
});

test("a failed sign-in says why, and where no engine is there one sentence is all", async () => {
  const { page } = await openWindow(browser, {
    fill: (_program, main) =>
      main.answer({
        "google-account:connect": () => {
          throw new Error("Google refused it.");
        },
      }),
  });
  const settings = await openAccount(page);
  await settings.getByRole("button", { name: "Connect Google" }).click();
  await settings.getByRole("alert").getByText("Google refused it.").waitFor();
  await settings.getByRole("button", { name: "Retry" }).waitFor();

  const without = await openWindow(browser, { missing: ["googleAccount"] });
  const row = (await openAccount(without.page)).locator("#google-billing");
  await row.getByText("A Google AI plan can’t be used on this system.").waitFor();
  expect(await row.getByRole("button").count()).toBe(0);
  if (process.env.PICTURES) {
    await without.page.screenshot({ path: `${process.env.PICTURES}/none.png` });
  }
});

const inHours = (hours: number) => new Date(Date.now() + hours * hour).toISOString();

async function takePictures(page: Page) {
  const shoot = (name: string) => page.screenshot({ path: `${process.env.PICTURES}/${name}.png` });
  await shoot("light");
  await page.emulateMedia({ colorScheme: "dark" });
  await shoot("dark");
  await page.setViewportSize({ width: 900, height: 800 });
  await shoot("narrow");
  await page.evaluate('document.documentElement.dir = "rtl"');
  await shoot("rtl");
}
