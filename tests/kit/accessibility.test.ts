import { AxeBuilder } from "@axe-core/playwright";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../accounts/browser.ts";
import { openGallery } from "./gallery-page.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

const press = (group: string, name: string) => (page: Page) =>
  page.locator(group).getByRole("button", { name, exact: true }).click();

const states: Readonly<Record<string, (page: Page) => Promise<void>>> = {
  "nothing open": async () => {},
  "a menu and its submenu": async (page) => {
    await press("#menus", "Chat menu")(page);
    await page.getByRole("menuitem", { name: "Move to project" }).click();
    await page.getByRole("menuitemradio", { name: "Notes" }).waitFor();
  },
  "every row of a menu": press("#menus", "Every row"),
  "a menu with tabs": press("#menus", "Switcher"),
  "a menu with a slider": press("#menus", "Thinking"),
  "a dialog": press("#dialogs", "Rename"),
  "a form": press("#dialogs", "A form"),
  "a menu in a dialog": async (page) => {
    await press("#dialogs", "Two, one above the other")(page);
    await page.getByRole("button", { name: "Size 1" }).click();
  },
  "a tooltip": async (page) => {
    await page.getByRole("button", { name: "Try again" }).hover();
    await page.locator("#zundra-tooltip").waitFor();
  },
};

test.each(["light", "dark"] as const)("axe finds nothing wrong in the %s theme", async (theme) => {
  const found: string[] = [];
  for (const [state, reach] of Object.entries(states)) {
    const page = await openGallery(browser, { theme });
    await reach(page);
    // Colours are compared when they have come to rest; what tells of work never does.
    await page.waitForFunction(
      "document.getAnimations().every(({ effect }) => effect.getTiming().iterations === Infinity)",
    );
    const { violations } = await new AxeBuilder({ page })
      // The page has no frames; without this every analysis opens a page of its own.
      .setLegacyMode()
      .exclude(state === "nothing open" ? [] : "#icons")
      .analyze();
    for (const { id, nodes } of violations) {
      found.push(
        ...nodes.map(({ html, failureSummary }) => `${state}: ${id}\n${html}\n${failureSummary}`),
      );
    }
    await page.context().close();
  }
  expect(found).toEqual([]);
});
