import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { openGallery } from "./gallery-page.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

/** What reaches further than the box that it should stay in. */
const runningOut = `
  [...document.querySelectorAll(".card *, .specimen-body > *, .popover *")]
    .filter((element) => {
      const own = element.getBoundingClientRect();
      const box = element.closest(".card, .popover, .specimen-body").getBoundingClientRect();
      return own.width > 1 && (own.left < box.left - 8 || own.right > box.right + 8);
    })
    .map(({ outerHTML }) => outerHTML.slice(0, 100))`;

test("in the smallest window, at 200 %, long texts stay inside their boxes", async () => {
  const page = await openGallery(browser, { width: 340 });
  await page.locator("#menus").getByRole("button", { name: "Every row" }).click();
  await page.getByText("Benachrichtigungen").waitFor();
  expect(await page.evaluate(runningOut)).toEqual([]);
  expect(await page.evaluate("document.documentElement.scrollWidth")).toBe(340);
});
