import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { overBoth, type Place } from "../doubles/chat-keepers.ts";
import { chatNamed, openWindow } from "../frame/window.ts";
import { openWindowOver } from "../cloud/window-over.ts";
import { finishedTurns } from "./turns.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

async function openChat(count: number, place: Place = "this computer") {
  const window = await openWindowOver(place, browser, {
    fill: ({ chats }) => chats.add({ id: "long", turns: finishedTurns(count) }),
    path: "index.html?chat=long",
  });
  await window.page.locator("article.turn").last().waitFor();
  return window;
}

/** How much there is below what is seen. */
const distance = (page: Page) =>
  page
    .locator("#conversation")
    .evaluate((box) => Math.round(box.scrollHeight - box.scrollTop - box.clientHeight));

const topOf = async (page: Page, turnId: string) =>
  Math.round((await page.locator(`[data-turn="${turnId}"]`).boundingBox())?.y ?? Number.NaN);

overBoth(
  "the end stays in view while an answer of %s grows, until one scrolls up",
  async (place) => {
    const { page, chats } = await openChat(5, place);
    await expect.poll(() => distance(page)).toBe(0);
    chats.send("long", { text: "Go on" });
    const message = chats.item("long", { type: "agentMessage", text: "", status: "inProgress" });
    const grow = async (word: string) => {
      chats.grow("long", message, `${word}\n\n`.repeat(20));
      await page.getByText(word).last().waitFor({ state: "attached" });
      await page.evaluate("new Promise(requestAnimationFrame)");
    };
    await grow("first");
    await expect.poll(() => distance(page)).toBe(0);

    await page.mouse.move(700, 400);
    await page.mouse.wheel(0, -60);
    await expect.poll(() => distance(page)).toBeGreaterThan(40);
    const before = await topOf(page, "turn-5");
    await grow("second");
    expect(await topOf(page, "turn-5")).toBe(before);

    await page.mouse.wheel(0, 9000);
    await expect.poll(() => distance(page)).toBe(0);
    // The page hears of it in the next frame.
    await page.evaluate("new Promise((done) => requestAnimationFrame(() => setTimeout(done)))");
    await grow("third");
    await expect.poll(() => distance(page)).toBe(0);
    await page.setViewportSize({ width: 700, height: 420 });
    await expect.poll(() => distance(page)).toBe(0);
  },
);

test("an answer stays in sight after a wheel that had nothing to move, and a button leads back to it", async () => {
  const { page, chats } = await openChat(1);
  expect(await distance(page)).toBe(0);
  await page.mouse.move(700, 300);
  await page.mouse.wheel(0, -60);
  await page.waitForTimeout(200);
  chats.send("long", { text: "Go on" });
  const message = chats.item("long", { type: "agentMessage", text: "", status: "inProgress" });
  chats.grow("long", message, "word\n\n".repeat(60));
  await page.getByText("word").last().waitFor({ state: "attached" });
  await expect.poll(() => distance(page)).toBe(0);

  const back = page.getByRole("button", { name: "Jump to latest" });
  expect(await back.count()).toBe(0);
  await page.mouse.wheel(0, -600);
  await back.click();
  await expect.poll(() => distance(page)).toBe(0);
  await expect.poll(() => back.count()).toBe(0);
});

overBoth("earlier turns of %s come in above without moving what one reads", async (place) => {
  const { page } = await openChat(100, place);
  const turns = page.locator("article.turn");
  await expect.poll(() => turns.count()).toBe(35);
  await page.mouse.move(700, 400);
  await page.mouse.wheel(0, -99_999);
  await page.locator("#loadEarlier").hover();
  await page.waitForTimeout(200);
  const before = await topOf(page, "turn-66");
  await page.locator("#loadEarlier").click();
  await expect.poll(() => turns.count()).toBe(70);
  expect(Math.abs((await topOf(page, "turn-66")) - before)).toBeLessThanOrEqual(1);

  // Of all messages Tab stops at one; the others are reached from there.
  await page.locator(".turn-scrubber-tick[tabindex='0']").focus();
  await page.keyboard.press("Home");
  await page.keyboard.press("Enter");
  await expect.poll(() => turns.count()).toBe(100);
  await expect.poll(() => topOf(page, "turn-1")).toBeGreaterThan(0);
  expect(await topOf(page, "turn-1")).toBeLessThan(100);
});

test("a search leads far up in a long chat, of which only what one comes near is drawn", async () => {
  const { page } = await openChat(400);
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Question 101");
  await page.getByRole("option", { name: "Question 101" }).click();
  await page.locator("#messages").getByText("Question 101", { exact: true }).click({ trial: true });
  expect(await page.locator("article.turn").count()).toBe(300);
  expect(await page.locator("article.turn:empty").count()).toBeGreaterThan(70);
  const later = page.locator("[data-turn=turn-150]");
  await later.evaluate((turn) => turn.scrollIntoView());
  await later.getByText("Question 150").waitFor();
});

test("a chat fills the window at once, and what one scrolls to stays when the rest comes", async () => {
  const { page } = await openWindow(browser, {
    fill: ({ chats }) => {
      for (const title of ["Tides", "Moon"]) chats.add({ title, turns: finishedTurns(100) });
    },
  });
  for (const title of ["Tides", "Moon"]) {
    await chatNamed(page, title).click();
    await expect.poll(() => page.locator("article.turn").count()).toBe(35);
  }
  const first = await chatNamed(page, "Tides").evaluate(async (button: HTMLElement) => {
    button.click();
    await new Promise(requestAnimationFrame);
    const box = document.querySelector("#conversation")!;
    // Those of the chat before stay for this one frame, hidden.
    const turns = [...box.querySelectorAll(":not([inert]) > article.turn")];
    const below = box.scrollHeight - box.scrollTop - box.clientHeight;
    const above = box.getBoundingClientRect().top - turns[0]!.getBoundingClientRect().top;
    box.dispatchEvent(new WheelEvent("wheel", { deltaY: -2000 }));
    box.scrollTop = 0;
    const top = Math.round(turns.at(-1)!.getBoundingClientRect().top);
    return { count: turns.length, below: Math.round(below), isFull: above >= 0, top };
  });
  expect(first).toMatchObject({ below: 0, isFull: true });
  expect(first.count).toBeLessThan(35);
  await expect.poll(() => page.locator("article.turn").count()).toBe(35);
  await page.evaluate("new Promise((done) => requestAnimationFrame(() => setTimeout(done, 50)))");
  expect(Math.abs((await topOf(page, "turn-100")) - first.top)).toBeLessThanOrEqual(1);
});

test("pointing at the rail tells what a turn was about", async () => {
  const { page, program } = await openChat(3);
  const card = page.getByRole("group", { name: "Question 1" });
  await page.locator(".turn-scrubber-tick").first().hover();
  await card.getByText("Answer 1.").waitFor();
  await card.getByRole("button", { name: "Bookmark message" }).click();
  await card.getByRole("button", { name: "Remove bookmark" }).waitFor();
  await expect.poll(() => program.chats.get("long").turns[0]?.bookmarked).toBe(true);
  await page.keyboard.press("Escape");
  await card.waitFor({ state: "detached" });
});
