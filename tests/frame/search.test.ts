import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { addChats, openWindow } from "./window.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const options = (page: Page) =>
  page.getByRole("option").locator(".search-row-title").allInnerTexts();
const chats = [{ title: "Tides" }, { title: "Moon" }, { title: "Old tides", archived: true }];

test("one key finds a chat by what was said in it, and opens it", async () => {
  const { page, main } = await openWindow(browser, {
    fill: (program) => addChats(program, ...chats),
  });
  await page.keyboard.press("Control+k");
  await expect.poll(() => options(page)).toEqual(["New chat", "New project", "Tides", "Moon"]);
  await page.keyboard.type("help moon");
  await page.getByRole("option", { selected: true }).getByText("Please help with: Moon").waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(() => page.title()).toBe("Moon — Zundra");
  expect(await page.getByRole("dialog").count()).toBe(0);
  const asked = main.asked.filter(({ channel }) => channel === "workspace:search");
  expect(asked.at(-1)?.args[1]).toMatchObject({ includeArchived: true, offset: 0, limit: 60 });
});

test("Enter that comes before the answer opens what the answer brings", async () => {
  const { page, program } = await openWindow(browser, {
    fill: (program) => addChats(program, ...chats),
  });
  await page.keyboard.press("Control+k");
  await expect.poll(() => options(page)).toContain("Tides");
  const release = program.hold("workspace:search");
  await page.keyboard.type("old tides");
  await page.keyboard.press("Enter");
  expect(await page.title()).toBe("New chat — Zundra");
  release();
  await expect.poll(() => page.title()).toBe("Old tides — Zundra");
});

test("what a long search has found so far is shown at once", async () => {
  const { page, main, program } = await openWindow(browser, {
    fill: (program) => addChats(program, ...chats),
  });
  program.hold("workspace:search");
  await page.keyboard.press("Control+k");
  await page.keyboard.type("sun");
  const result = {
    id: "chat:1",
    kind: "chat",
    title: "Sunset",
    snippet: "",
    updatedAt: "",
  } as const;
  const counts = { chat: 1, message: 0, attachment: 0, project: 0 };
  const reply = { results: [result], total: 1, counts, incomplete: 0 };
  await main.tell("workspace:search-results", { query: "sun", reply });
  await expect.poll(() => options(page)).toContain("Sunset");
  await main.tell("workspace:search-results", { query: "su", reply: { ...reply, results: [] } });
  expect(await options(page)).toContain("Sunset");
});

test("actions work while nothing else can be found", async () => {
  const { page, program } = await openWindow(browser);
  program.next("workspace:search", "refused", "refused");
  await page.keyboard.press("Control+k");
  await page.getByRole("button", { name: "Chats", exact: true }).click();
  await page.getByText("Search couldn’t finish.").waitFor();
  await page.getByRole("button", { name: "Retry" }).click();
  await page.getByText("No matches found").waitFor();
  await page.getByRole("button", { name: "Actions" }).click();
  await page.keyboard.type("hide side");
  await page.keyboard.press("Enter");
  await expect.poll(() => page.locator("#sidebar").isVisible()).toBe(false);
});
