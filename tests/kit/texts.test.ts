import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { openGallery } from "./gallery-page.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

test("HTML is marked by writing system, and keeps what it says itself", async () => {
  const page = await openGallery(browser);
  const marked = page.locator(".marked");
  const runs = marked.locator(".reading-run");
  expect(
    await runs.evaluateAll((all) =>
      all.map((run) => [
        run.textContent,
        run.getAttribute("data-text-script"),
        run.getAttribute("lang"),
      ]),
    ),
  ).toEqual([
    ["繁體中文 ", "han", "zh-Hant"],
    ["中文) ", "han", null],
    ["Привет ", "cyrillic", "und-Cyrl"],
    ["שלום", "hebrew", "he"],
  ]);
  expect(await marked.locator("ul").getAttribute("dir")).toBe("rtl");
  expect(await marked.locator("li").last().getAttribute("dir")).toBe("ltr");
  expect(await marked.locator("p").first().getAttribute("dir")).toBe("auto");
});
