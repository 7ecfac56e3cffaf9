import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { focusedText, openGallery, press, stopClock } from "./gallery-page.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const open = (page: Page, name: string) =>
  page.locator("#dialogs").getByRole("button", { name, exact: true }).click();
const dialogs = (page: Page) => page.getByRole("dialog").count();

test("Escape closes only what lies on top, and focus goes back the same way", async () => {
  const page = await openGallery(browser);
  await open(page, "Two, one above the other");
  await page.getByRole("button", { name: "Open the next" }).click();
  await page.getByRole("button", { name: "Size 2: A4" }).click();
  expect(await page.getByRole("menu").count()).toBe(1);

  await press(page, "Escape");
  expect([await page.getByRole("menu").count(), await dialogs(page)]).toEqual([0, 2]);
  await press(page, "Escape");
  expect(await dialogs(page)).toBe(1);
  expect(await focusedText(page)).toBe("Open the next");
  await page.mouse.click(5, 400);
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await focusedText(page)).toBe("Two, one above the other");
});

test("Tab stays inside, links included", async () => {
  const page = await openGallery(browser);
  await open(page, "Two, one above the other");
  const stops = [];
  for (let count = 0; count < 4; count += 1) {
    stops.push(await focusedText(page));
    await press(page, "Tab");
  }
  expect(stops).toEqual(["A4", "A link", "Open the next", "A4"]);
  await press(page, "Shift+Tab", "Shift+Tab");
  expect(await focusedText(page)).toBe("Open the next");
});

test("a dialog takes the focus and keeps it, whatever it begins and ends with", async () => {
  const page = await openGallery(browser);
  await open(page, "A form");
  expect(await focusedText(page)).toBe("An empty menu");
  await press(page, "Enter", "Escape");
  expect([await page.locator(".popover").count(), await dialogs(page)]).toEqual([0, 1]);
  await press(page, "Tab");
  expect(await page.getByLabel("One").evaluate((radio) => radio.matches(":focus"))).toBe(true);
  await press(page, "Tab");
  expect(await focusedText(page)).toBe("An empty menu");

  // An input method takes back what it has composed: nobody wants to leave.
  const composed = { key: "Escape", isComposing: true, bubbles: true };
  await page.locator(":focus").dispatchEvent("keydown", composed);
  expect(await dialogs(page)).toBe(1);
});

test("a prompt stays open while it works, and after a failure", async () => {
  const page = await openGallery(browser);
  await stopClock(page);
  await open(page, "Rename");
  // It takes the place of the old name.
  await page.keyboard.type("Tides and moon");
  expect(await page.getByRole("textbox", { name: "Name" }).last().inputValue()).toBe(
    "Tides and moon",
  );
  await press(page, "Enter");
  expect(await page.getByRole("button", { name: "Save" }).isDisabled()).toBe(true);
  await press(page, "Escape");
  expect(await dialogs(page)).toBe(1);
  await page.clock.runFor(400);
  await page.getByRole("dialog").waitFor({ state: "detached" });

  await open(page, "A failing one");
  await page.getByRole("button", { name: "Create" }).click();
  await page.getByRole("alert").getByText("Wait for it to finish").waitFor();
  expect(await focusedText(page)).toBe("Create");
});

test("a prompt may lead to the next, and the focus still finds its way back", async () => {
  const page = await openGallery(browser);
  await open(page, "One after the other");
  await page.getByRole("button", { name: "Delete", exact: true }).last().click();
  await page.getByRole("dialog", { name: "Its files too?" }).waitFor();
  await press(page, "Escape");
  expect(await dialogs(page)).toBe(0);
  expect(await focusedText(page)).toBe("One after the other");
});

test("a prompt without a field starts on the safe side", async () => {
  const page = await openGallery(browser);
  await open(page, "Delete");
  expect(await focusedText(page)).toBe("Cancel");
  await page.getByRole("dialog", { description: /can’t be undone/ }).waitFor();
});
