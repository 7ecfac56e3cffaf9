import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openGallery, press } from "./gallery-page.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

const open = (group: string, name: string) => (page: Page) =>
  page.locator(group).getByRole("button", { name, exact: true }).click();

/** What opens, where it stands, and how one gets there. */
const states: readonly [name: string, place: string, reach: (page: Page) => Promise<void>][] = [
  ["nothing open", "body", async () => {}],
  [
    "a menu and its submenu",
    ".popover",
    async (page) => {
      await open("#menus", "Chat menu")(page);
      await page.getByRole("menuitem", { name: "Move to project" }).click();
      await page.getByRole("menuitemradio", { name: "Notes" }).waitFor();
    },
  ],
  ["every row of a menu", ".popover", open("#menus", "Every row")],
  ["a menu with tabs", ".popover", open("#menus", "Switcher")],
  ["a menu with a slider", ".popover", open("#menus", "Thinking")],
  ["a prompt", "[role=dialog]", open("#dialogs", "Rename")],
  ["a form", "[role=dialog]", open("#dialogs", "A form")],
  [
    "a menu in a dialog",
    ".popover",
    async (page) => {
      await open("#dialogs", "Two, one above the other")(page);
      await page.getByRole("button", { name: "Size 1" }).click();
    },
  ],
  [
    "a tooltip",
    "#zundra-tooltip",
    async (page) => {
      const button = page.getByRole("button", { name: "Try again" });
      // Scrolling takes a tooltip away.
      await button.scrollIntoViewIfNeeded();
      await page.waitForTimeout(200);
      await button.hover();
      await page.locator("#zundra-tooltip").waitFor();
    },
  ],
];

const themes = ["light", "dark"] as const;

/** A busy machine needs some seconds for every state. */
const patience = { timeout: 120_000 };

test.each(themes)("axe finds nothing wrong in the %s theme", patience, async (theme) => {
  const page = await openGallery(browser, { theme });
  const found: string[][] = [];
  for (const [state, place, reach] of states) {
    await reach(page);
    const problems = await accessibilityProblems(page, { within: place });
    found.push(...problems.map((problem) => [state, ...problem]));
    await press(page, "Escape", "Escape");
  }
  expect(found).toEqual([]);
});
