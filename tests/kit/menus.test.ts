import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { focused, focusedText, openGallery, press, stopClock } from "./gallery-page.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const button = (page: Page, name: string) =>
  page.locator("#menus").getByRole("button", { name, exact: true });
const item = (page: Page, name: string) => page.getByRole("menuitem", { name, exact: true });
const menus = (page: Page) => page.getByRole("menu").count();
const notice = (page: Page) => page.locator(".gallery-notice");

async function openByKeyboard(page: Page, name: string) {
  await button(page, name).focus();
  await press(page, "Enter");
}

test.each([
  { dir: "ltr", forward: "ArrowRight", back: "ArrowLeft" },
  { dir: "rtl", forward: "ArrowLeft", back: "ArrowRight" },
] as const)(
  "the keyboard reaches every item and comes back ($dir)",
  async ({ dir, forward, back }) => {
    const page = await openGallery(browser, { dir });
    await openByKeyboard(page, "Chat menu");
    expect(await focusedText(page)).toContain("Pin");
    await press(page, "ArrowUp");
    expect(await focusedText(page)).toBe("Delete");
    // The disabled item is passed over.
    await press(page, "Home", "ArrowDown", "ArrowDown", "ArrowDown");
    expect(await focusedText(page)).toBe("Fail");

    await press(page, "ArrowUp", forward);
    expect(await focusedText(page)).toBe("zundra");
    await press(page, back);
    expect(await focusedText(page)).toBe("Move to project");
    await press(page, forward, "Escape");
    expect(await menus(page)).toBe(1);
    await press(page, "Escape");
    expect(await menus(page)).toBe(0);
    expect(await focusedText(page)).toBe("Chat menu");

    await press(page, "Enter", "Tab");
    expect(await menus(page)).toBe(0);
    expect(await focusedText(page)).toBe("Every row");
  },
);

/** What the page around a preview tells. */
const pressInPreview = `
  document.body.insertAdjacentHTML("beforeend", "<div class='canvas-sandbox-stage'><iframe></iframe></div>");
  dispatchEvent(new MessageEvent("message", {
    data: { type: "zundra:canvas-pointerdown" },
    source: document.body.lastElementChild.firstElementChild.contentWindow,
  }));
  document.body.lastElementChild.remove();`;

test("a menu closes when the user turns to something else", async () => {
  const page = await openGallery(browser);
  const anchor = button(page, "Chat menu");
  const elsewhere = page.getByRole("heading", { name: "Menus" });
  for (const leave of [
    () => anchor.click(),
    () => elsewhere.click(),
    () => page.setViewportSize({ width: 900, height: 700 }),
    () => page.evaluate(pressInPreview),
  ]) {
    await anchor.click();
    // Any page in a frame could say so.
    await page.evaluate("postMessage({ type: 'zundra:canvas-pointerdown' })");
    expect(await anchor.getAttribute("aria-expanded")).toBe("true");
    await leave();
    await item(page, "Pin").waitFor({ state: "detached" });
    expect(await anchor.getAttribute("aria-expanded")).toBe("false");
  }
  // Nobody has taken the focus, so it is back where it came from.
  expect(await focusedText(page)).toBe("Chat menu");
});

test("the pointer may cross other items on its way to a submenu", async () => {
  const page = await openGallery(browser);
  await stopClock(page);
  await button(page, "Chat menu").click();
  await item(page, "Move to project").hover();
  const submenu = page.getByRole("menu", { name: "Move to project" });
  const from = (await item(page, "Move to project").boundingBox())!;
  const to = (await submenu.boundingBox())!;
  const crossed = (await item(page, "Share").boundingBox())!;

  const start = { x: from.x + from.width - 60, y: from.y + from.height - 4 };
  await page.mouse.move(start.x, start.y);
  await page.mouse.move(start.x + 20, crossed.y + 4, { steps: 4 });
  await page.clock.runFor(200);
  await page.mouse.move(to.x + 20, to.y + 40, { steps: 4 });
  await page.clock.runFor(1000);
  expect(await submenu.isVisible()).toBe(true);

  await item(page, "Rename").hover();
  expect(await submenu.isVisible()).toBe(false);
});

test("a narrow window shows a submenu in the place of its menu", async () => {
  const page = await openGallery(browser, { width: 500 });
  await openByKeyboard(page, "Chat menu");
  await item(page, "Move to project").press("Enter");
  expect(await menus(page)).toBe(1);
  await page.getByRole("menuitemradio", { name: "zundra" }).waitFor();
  await press(page, "ArrowLeft");
  expect(await item(page, "Rename").isVisible()).toBe(true);
  expect(await focused(page).count()).toBe(1);
});

test("an action that fails is told, one that was stopped isn't", async () => {
  const page = await openGallery(browser);
  await button(page, "Chat menu").click();
  await item(page, "Stop half-way").click();
  expect(await notice(page).innerText()).toBe("");
  await button(page, "Chat menu").click();
  await item(page, "Fail").click();
  await notice(page).getByText("A required file is no longer available.").waitFor();
});

test("tabs and filters of a menu are reached by Tab, and what they change is shown", async () => {
  const page = await openGallery(browser);
  await openByKeyboard(page, "Switcher");
  expect(await focusedText(page)).toBe("files/report.md");
  await press(page, "Shift+Tab");
  expect(await focusedText(page)).toBe("Last turn");
  await press(page, "Shift+Tab", "Shift+Tab", "ArrowRight");
  expect(await focusedText(page)).toContain("Changes");
  await page.getByRole("menuitemradio", { name: "changes/report.md" }).waitFor();
});

test("a slider moves by keys and by dragging", async () => {
  const page = await openGallery(browser);
  await button(page, "Thinking").click();
  const slider = page.getByRole("slider", { name: "Thinking" });
  const value = () => slider.getAttribute("aria-valuetext");
  await press(page, "End", "ArrowRight", "ArrowDown");
  expect(await value()).toBe("High");

  const { x, y, width, height } = (await slider.boundingBox())!;
  await page.mouse.move(x + 10, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width - 10, y + height / 2, { steps: 12 });
  await page.mouse.up();
  expect(await value()).toBe("Highest");

  await page.getByRole("button", { name: "Let the model decide" }).click();
  expect(await slider.count()).toBe(0);
  await press(page, "Escape");
  expect(await focusedText(page)).toBe("Thinking");
});

test("a slider whose value follows late goes where the user went", async () => {
  const page = await openGallery(browser);
  await stopClock(page);
  await button(page, "Thinking slowly").click();
  const slider = page.getByRole("slider", { name: "Thinking" });
  const arrived = async () => {
    await page.clock.runFor(200);
    return slider.getAttribute("aria-valuetext");
  };
  await press(page, "ArrowRight", "ArrowRight");
  expect(await arrived()).toBe("Highest");

  const { x, y, width, height } = (await slider.boundingBox())!;
  await page.mouse.move(x + width - 10, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + 10, y + height / 2, { steps: 4 });
  await page.mouse.move(x + width - 10, y + height / 2, { steps: 4 });
  await page.mouse.up();
  expect(await arrived()).toBe("Highest");
});

test("a menu in which nothing can be chosen hears the keys all the same", async () => {
  const page = await openGallery(browser);
  await openByKeyboard(page, "Empty");
  await press(page, "ArrowDown", "Escape");
  expect(await menus(page)).toBe(0);
  expect(await focusedText(page)).toBe("Empty");
  await press(page, "Enter", "Tab");
  expect(await menus(page)).toBe(0);
  expect(await focusedText(page)).toBe("Press the other mouse button");
});

test("a select shows what was chosen", async () => {
  const page = await openGallery(browser);
  await page.getByRole("button", { name: "Place", exact: true }).click();
  await page.getByRole("menuitemradio", { name: "In the cloud" }).click();
  expect(await focusedText(page)).toBe("In the cloud");
});
