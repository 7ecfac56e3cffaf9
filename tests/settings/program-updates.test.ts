import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

async function openAbout(page: Page) {
  await page.keyboard.press("Control+,");
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: "About", exact: true }).click();
  return dialog.getByRole("region", { name: "Updates" });
}

test("newer pages that wait are offered while nothing is half written, and asked for again when refused", async () => {
  let prepared: string | null = "1.2.0";
  const status = () => ({ prepared, blocked: false, available: true });
  const { page, main } = await openWindow(browser);
  main.answer({
    "zundra:ui-status": status,
    "zundra:ui-activate": () => false,
    "zundra:ui-check": status,
    "app-updates:status": () => ({ phase: "unavailable", blocked: false }),
  });
  await main.tell("zundra:ui-update", status());
  const offer = page.getByRole("button", { name: "Update ready · Click to update" });
  await offer.waitFor();
  const composer = page.locator("#prompt");
  await composer.fill("Half a");
  await offer.waitFor({ state: "detached" });
  await composer.fill("");
  await offer.waitFor();

  const updates = await openAbout(page);
  await updates.getByText("1.2.0").waitFor();
  await updates.getByRole("button", { name: "Update now" }).click();
  await updates.getByText("Update failed.").waitFor();
  expect(main.howOften("zundra:ui-activate")).toBe(1);
  prepared = null;
  await main.tell("zundra:ui-update", { ...status(), error: "rollback" });
  await updates.getByText("Reverted to the previous version after a startup issue.").waitFor();
  await updates.getByRole("button", { name: "Check for updates" }).click();
  await updates.getByText("Up to date").waitFor();
});

test("a newer version of the program is installed at a click, and one that can't be says why", async () => {
  const { page, main } = await openWindow(browser);
  main.answer({
    "zundra:ui-status": () => ({ prepared: null, blocked: false, available: false }),
    "app-updates:status": () => ({
      phase: "unavailable",
      blocked: false,
      message: "Available in signed release builds.",
    }),
    "app-updates:install": () => {},
  });
  const updates = await openAbout(page);
  await updates.getByText("Available in signed release builds.").waitFor();
  expect(await updates.getByRole("button").count()).toBe(0);
  await main.tell("app-updates:changed", { phase: "ready", blocked: true });
  const restart = updates.getByRole("button", { name: "Restart to update" });
  expect(await restart.isDisabled()).toBe(true);
  await main.tell("app-updates:changed", { phase: "ready", blocked: false });
  await restart.click();
  await expect.poll(() => main.howOften("app-updates:install")).toBe(1);
});
