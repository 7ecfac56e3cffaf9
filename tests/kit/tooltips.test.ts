import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { openGallery, press, stopClock } from "./gallery-page.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const tooltip = (page: Page) => page.locator("#zundra-tooltip:not([hidden])");
const shown = async (page: Page) => (await tooltip(page).allInnerTexts()).join();

/** High enough that nothing scrolls: a scroll ends a tooltip. */
async function openStill() {
  const page = await openGallery(browser, { height: 3000 });
  await stopClock(page);
  return page;
}

test("a tooltip comes after a moment, that of its neighbour sooner", async () => {
  const page = await openStill();
  await button(page, "Copy").hover();
  await page.clock.runFor(399);
  expect(await shown(page)).toBe("");
  await page.clock.runFor(1);
  expect(await shown(page)).toBe("Copy");
  expect(await button(page, "Copy").getAttribute("aria-describedby")).toBe("zundra-tooltip");

  await button(page, "Try again").hover();
  await page.clock.runFor(100);
  expect(await shown(page)).toBe("Try again");
  await button(page, "Cancel").first().hover();
  await page.clock.runFor(100);
  expect(await shown(page)).toBe("");
});

test("Escape takes a tooltip away until the pointer has left", async () => {
  const page = await openStill();
  await button(page, "Copy").hover();
  await page.clock.runFor(400);
  await press(page, "Escape");
  expect(await shown(page)).toBe("");
  const { x, y } = (await button(page, "Copy").boundingBox())!;
  await page.mouse.move(x + 5, y + 5);
  await page.clock.runFor(1000);
  expect(await shown(page)).toBe("");
  await page.mouse.move(0, 0);
  await button(page, "Copy").hover();
  await page.clock.runFor(400);
  expect(await shown(page)).toBe("Copy");
});

test("a text that is whole needs no tooltip, and an open menu has none", async () => {
  const page = await openStill();
  await button(page, "Fits").hover();
  await page.clock.runFor(400);
  expect(await shown(page)).toBe("");
  await button(page, "Too long for its little box").hover();
  await page.clock.runFor(400);
  expect(await shown(page)).toBe("Too long for its little box");

  const anchor = button(page, "Chat menu");
  await anchor.hover();
  await page.clock.runFor(400);
  expect(await shown(page)).toBe("Opens “Chat menu”");
  await anchor.click();
  await page.mouse.move(0, 0);
  await anchor.hover();
  await page.clock.runFor(400);
  expect(await shown(page)).toBe("");
});

test("the keyboard shows tooltips too", async () => {
  const page = await openStill();
  await button(page, "Copy").focus();
  await press(page, "Tab");
  await page.clock.runFor(400);
  expect(await shown(page)).toBe("Try again");
});
