import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { chatNamed, openWindow } from "../frame/window.ts";
import { finishedTurns } from "./turns.ts";

/** A white picture of one point. */
const picture = `iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4//8/AAX+Av4N70a4AAAAAElFTkSuQmCC`;

let browser: Browser;
let page: Page;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => page.context().close());

/** Opens a window in which both chats were seen, and Tides is open. */
async function openChats(): Promise<void> {
  ({ page } = await openWindow(browser, {
    fill: ({ chats }) => {
      chats.add({ title: "Moon", turns: finishedTurns(60) });
      const tides = chats.add({ title: "Tides", turns: finishedTurns(50) });
      tides.turns.at(-1)!.items.at(-1)!.text = `![The sea](data:image/png;base64,${picture})`;
    },
  }));
  for (const title of ["Moon", "Tides"]) {
    await chatNamed(page, title).click();
    await expect.poll(() => page.locator("article.turn").count()).toBe(35);
  }
}

test("the rail belongs to the open chat before all of its turns are drawn", async () => {
  await openChats();
  const drawn = await chatNamed(page, "Moon").evaluate(async (button: HTMLElement) => {
    const rail = document.querySelector(".turn-scrubber-rail")!;
    const changed = new Promise((resolve) => {
      new MutationObserver(resolve).observe(rail, { childList: true });
    });
    button.click();
    await changed;
    return document.querySelectorAll(":not([inert]) > article.turn").length;
  });
  expect(drawn).toBeLessThan(35);
  expect(await page.locator(".turn-scrubber-tick").count()).toBe(60);
});

test("who comes back before the other chat was painted finds everything in its place", async () => {
  await openChats();
  const seen = await page.evaluate(async () => {
    const turns = document.querySelector(".turns")!;
    const added: Node[] = [];
    new MutationObserver((changes) => {
      for (const { addedNodes } of changes) added.push(...addedNodes);
    }).observe(turns.parentElement!, { childList: true });
    const rows = [...document.querySelectorAll<HTMLElement>(".chat-row-title")];
    for (const title of ["Moon", "Tides"]) {
      rows.find(({ textContent }) => textContent === title)!.click();
      // The page is drawn, but no frame comes.
      for (let step = 0; step < 20; step += 1) await Promise.resolve();
    }
    // What is moved is added again, and frames in it load anew.
    return {
      added: added.length,
      isMoved: added.includes(turns),
      isInert: turns.matches("[inert]"),
    };
  });
  expect(seen).toEqual({ added: 1, isMoved: false, isInert: false });
});

test("a picture that fills the window goes with its chat, and one can write at once", async () => {
  await openChats();
  await page.getByRole("button", { name: "The sea" }).click();
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Control+[");
  await page.locator("#messages").getByText("Question 60").waitFor();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await expect.poll(() => page.evaluate("document.activeElement.id")).toBe("prompt");
});
