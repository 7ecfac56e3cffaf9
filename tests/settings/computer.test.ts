import type { ComputerStatus } from "@zundra/protocol/records/computer";
import type { Browser } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const defaults = ["1Password", "Apple Passwords", "Bitwarden", "Proton Pass"];
const status: ComputerStatus = {
  supported: true,
  platform: "darwin",
  helperReady: true,
  enabled: true,
  accessibility: "denied",
  screenRecording: "granted",
  blockedApps: defaults,
  defaultBlockedApps: defaults,
};
const picture =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

test("the user says which applications agents may never use", async () => {
  const { page, main, program } = await openWindow(browser);
  main.answer({
    "computer:status": () => status,
    "computer:request-permission": () => ({ ...status, accessibility: "granted" }),
    "computer:list-apps": () => [
      { name: "Bitwarden", running: true },
      { name: "Notes", path: "/Notes.app" },
      { name: "Signal", running: true, iconDataUrl: picture },
    ],
    "computer:pick-app": () => ({ name: "Mail", path: "/Mail.app" }),
  });
  await page.keyboard.press("Control+,");
  await page.getByRole("button", { name: "Computer Use" }).click();
  await page.getByRole("group", { name: "Accessibility" }).getByText("Allow").click();
  await page.getByRole("group", { name: "Accessibility" }).getByText("Granted").waitFor();

  const add = page.getByRole("button", { name: "Add app" });
  await add.click();
  const options = page.getByRole("option");
  await expect.poll(() => options.allInnerTexts()).toEqual(["Signal", "Notes"]);
  expect(await accessibilityProblems(page, { within: ".app-picker" })).toEqual([]);
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Enter");
  await add.click();
  await page.keyboard.type("Chess");
  await expect.poll(() => options.allInnerTexts()).toEqual(["Block “Chess”"]);
  await page.keyboard.press("Enter");
  await add.click();
  await page.keyboard.type("keychain access");
  await page.keyboard.press("Enter");
  await add.click();
  await page.keyboard.press("Escape");
  await add.click();
  await page.getByText("Choose from Applications…").click();
  await page.getByRole("button", { name: "Unblock Mail" }).waitFor();
  expect(program.preferences.computerUseBlockedApps).toEqual([
    ...defaults,
    "Notes",
    "Chess",
    "Mail",
  ]);
  await page.getByRole("button", { name: "Reset defaults" }).click();
  await page.getByRole("button", { name: "Unblock Notes" }).waitFor({ state: "detached" });
  await page.getByRole("switch", { name: "Allow Computer Use" }).click();
  await expect.poll(() => program.preferences.computerUseEnabled).toBe(false);
});
