import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { launchBrowser } from "../headless-browser.ts";
import { addChats, chatNamed, openWindow } from "./window.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

const inProject = { projectId: "web", cwd: "/web", scope: "folder", module: "code" } as const;

/** What the window looks like after each step; one follows from the other. */
const screens: Readonly<Record<string, (page: Page) => Promise<unknown>>> = {
  "all kinds of chats": async (page) => {
    await page.getByRole("button", { name: /^Archived/ }).click();
    await chatNamed(page, "Sun").waitFor();
  },
  "the menu of a chat": async (page) => {
    await chatNamed(page, "Tides").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Rename" }).waitFor();
  },
  "a new name": (page) => page.getByRole("menuitem", { name: "Rename" }).click(),
  "a project to delete": async (page) => {
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Actions for Website" }).click();
    await page.getByRole("menuitem", { name: "Delete" }).click();
    await page.getByText("Deletes this project and 1 chat").waitFor();
  },
  "a search": async (page) => {
    await page.keyboard.press("Escape");
    await page.keyboard.press("Control+k");
    await page.keyboard.type("help");
    await page.getByRole("option").getByText("Please help").first().waitFor();
  },
  "a search in vain": async (page) => {
    await page.keyboard.type(" xyz");
    await page.getByText("No matches found").waitFor();
  },
  "unread chats": async (page) => {
    await page.keyboard.press("Escape");
    await page.locator("#unreadFilterBtn").click();
    await page.getByRole("button", { name: "Mark all read" }).waitFor();
  },
};

test.each(["light", "dark"] as const)("everybody can use the frame (%s)", async (colorScheme) => {
  const { page, main } = await openWindow(browser, {
    colorScheme,
    fill: (program) => {
      const createdAt = "2026-01-01";
      program.projects.push({ id: "web", name: "Website", cwd: "/web", createdAt });
      addChats(
        program,
        { title: "Tides", pinned: true },
        { title: "Moon", unread: true },
        { title: "Wind", status: "waiting" },
        { title: "Rain", status: "error", ...inProject },
        { title: "Sun", archived: true },
      );
    },
  });
  const plan = { id: "web", name: "Website", cwd: "/web", chatIds: ["1"], archived: false };
  main.answer({ "projects:delete-info": () => ({ ...plan, hasActiveChats: false }) });
  const found: unknown[] = [];
  for (const [screen, reach] of Object.entries(screens)) {
    await reach(page);
    for (const problem of await accessibilityProblems(page)) found.push([screen, ...problem]);
  }
  expect(found).toEqual([]);
});

test("a system with a few colours of its own hides no sign", async () => {
  const { page } = await openWindow(browser, {
    forcedColors: "active",
    fill: (program) =>
      addChats(
        program,
        { title: "Tides" },
        { title: "Moon", unread: true },
        { title: "Wind", status: "waiting" },
      ),
  });
  await chatNamed(page, "Tides").click();
  await page.locator(".chat-row.selected").waitFor();
  const hidden = `[".selected", ".unread-dot", ".waiting-dot"].filter((sign) => {
    const { backgroundColor, outlineStyle } = getComputedStyle(document.querySelector(sign));
    const ground = getComputedStyle(document.documentElement).backgroundColor;
    return [ground, "rgba(0, 0, 0, 0)"].includes(backgroundColor) && outlineStyle === "none";
  })`;
  expect(await page.evaluate(hidden)).toEqual([]);
});
