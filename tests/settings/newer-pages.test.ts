import type { UiUpdateStatus } from "@zundra/protocol/records/updates";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { MainProcess } from "../doubles/main-process.ts";
import { openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

test("newer pages are offered while nothing is half written, and by the settings", async () => {
  let status: UiUpdateStatus = { prepared: "0.2.0", blocked: false, available: true };
  let mayActivate = false;
  const fill = (_program: unknown, main: MainProcess) =>
    main.answer({
      "zundra:ui-status": () => status,
      "zundra:ui-check": () => status,
      "zundra:ui-activate": () => mayActivate,
      "app-updates:status": () => ({ phase: "unavailable", blocked: false }),
    });
  const { page, main } = await openWindow(browser, { fill });
  const button = page.getByRole("button", { name: "Update ready · Click to update" });
  await button.waitFor();
  const composer = page.getByRole("textbox").first();
  await composer.fill("Half a sentence");
  await button.waitFor({ state: "detached" });
  await composer.fill("");
  await button.waitFor();

  await page.keyboard.press("Control+,");
  await page.getByRole("dialog").getByRole("button", { name: "About", exact: true }).click();
  const updates = page.getByRole("region", { name: "Updates" });
  await updates.getByText("0.2.0").waitFor();
  await updates.getByRole("button", { name: "Update now" }).click();
  await updates.getByText("Update failed.").waitFor();

  status = { ...status, prepared: null, error: "rollback" };
  await main.tell("zundra:ui-update", status);
  await updates.getByText("Reverted to the previous version after a startup issue.").waitFor();
  status = { ...status, error: null };
  await updates.getByRole("button", { name: "Check for updates" }).click();
  await updates.getByText("Up to date").waitFor();
  mayActivate = true;
  await main.tell("zundra:ui-update", { ...status, prepared: "0.3.0" });
  await updates.getByRole("button", { name: "Update now" }).click();
  await updates.getByRole("button", { name: "Check for updates" }).waitFor();
  await main.tell("zundra:ui-update", { ...status, available: false });
  await updates.waitFor({ state: "detached" });
  expect(await button.count()).toBe(0);
});
