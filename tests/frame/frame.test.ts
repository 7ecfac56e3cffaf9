import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { openWindowOver } from "../cloud/window-over.ts";
import { overBoth } from "../doubles/chat-keepers.ts";
import { addChats, chatNamed, openWindow, resize, type Window } from "./window.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const focused = (page: Page) => page.locator(":focus");
const hasSidebar = (page: Page) => page.locator("#sidebar").isVisible();
const press = async (page: Page, ...keys: readonly string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

test("the whole sidebar works with the keyboard alone", async () => {
  const { page, program } = await openWindow(browser, {
    fill: (program) => addChats(program, { title: "Tides" }, { title: "Moon" }, { title: "Sun" }),
  });
  await page.locator("#unreadFilterBtn").focus();
  await press(page, "Tab", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown");
  expect(await focused(page).innerText()).toBe("Moon");
  await press(page, "Enter");
  await expect.poll(() => page.title()).toBe("Moon — Zundra");

  await chatNamed(page, "Moon").focus();
  await press(page, "Tab", "Enter");
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await page.keyboard.type("New moon");
  await press(page, "Enter");
  await chatNamed(page, "New moon").waitFor();

  // The menu of a row gives the focus back to the row.
  await chatNamed(page, "New moon").click({ button: "right" });
  await press(page, "Escape");
  expect(await focused(page).innerText()).toBe("New moon");
  await press(page, "ArrowUp", "ArrowUp", "ArrowLeft");
  expect(await chatNamed(page, "Sun").count()).toBe(0);
  await press(page, "ArrowRight", "End", "Tab", "Tab");
  expect(await focused(page).getAttribute("id")).toBe("accountBtn");

  await page.getByRole("button", { name: "Actions for Sun" }).focus();
  await press(page, "Enter");
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByText("“Sun” will be permanently deleted.").waitFor();
  expect(program.chats.records.size).toBe(3);
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await chatNamed(page, "Sun").waitFor({ state: "detached" });
});

overBoth(
  "the keyboard stays with a row of %s that an action moved, or goes to its neighbour",
  async (place) => {
    const { page, chats } = await openWindowOver(place, browser, {
      fill: (keeper) =>
        addChats(
          keeper,
          ...["Tides", "Moon", "Sun", "Stars"].map((title) => ({ id: title, title })),
        ),
    });
    const rowWithFocus = () => page.locator("[data-row]:focus-within .chat-row-title").innerText();
    const act = async (title: string, action: string) => {
      await page.getByRole("button", { name: `Actions for ${title}` }).press("Enter");
      await page.getByRole("menuitem", { name: action }).press("Enter");
    };
    await act("Moon", "Pin");
    await page.locator("[data-section=pinned]").getByText("Moon").waitFor();
    await expect.poll(rowWithFocus).toBe("Moon");
    await act("Tides", "Archive");
    await chatNamed(page, "Tides").waitFor({ state: "detached" });
    await expect.poll(rowWithFocus).toBe("Sun");

    // Another window is in front, and deletes the chat.
    const session = await page.context().newCDPSession(page);
    await session.send("Emulation.setFocusEmulationEnabled", { enabled: false });
    await (await page.context().newPage()).bringToFront();
    chats.remove("Sun");
    await chatNamed(page, "Sun").waitFor({ state: "detached" });
    await page.bringToFront();
    await expect.poll(rowWithFocus).toBe("Stars");
    await press(page, "ArrowUp", "ArrowUp");
    expect(await focused(page).innerText()).toBe("Moon");
    // Whoever is done there goes on writing.
    await page.keyboard.type("Wane");
    expect(await page.locator("#prompt").inputValue()).toBe("Wane");

    await page.locator("#unreadFilterBtn").press("Enter");
    await page.getByText("No unread chats.").waitFor();
    await page.locator("[data-row=new-chat]").focus();
    await press(page, "End", "Enter");
    await chatNamed(page, "Moon").waitFor();

    // A frame with the focus goes without a word.
    await page.evaluate("document.body.append(document.createElement('iframe'))");
    await page.locator("body > iframe").focus();
    await expect.poll(() => page.evaluate("document.activeElement.localName")).toBe("iframe");
    await page.evaluate("document.querySelector('body > iframe').remove()");
    await expect.poll(() => focused(page).getAttribute("id")).toBe("prompt");
  },
);

test("a dialog keeps the shortcuts from what is behind it", async () => {
  const { page } = await openWindow(browser, {
    fill: (program) => addChats(program, { title: "Tides" }),
  });
  await chatNamed(page, "Tides").click();
  await expect.poll(() => page.title()).toBe("Tides — Zundra");
  await press(page, "Control+,");
  await page.getByRole("dialog").waitFor();
  await press(page, "Control+k", "Control+n");
  expect(await page.getByRole("dialog").count()).toBe(1);
  await press(page, "Escape");
  expect(await page.title()).toBe("Tides — Zundra");
  await press(page, "Control+n");
  await expect.poll(() => page.title()).toBe("New chat — Zundra");
});

test("on a Mac, Control with a letter belongs to the text field, and Command is the shortcut", async () => {
  const { page } = await openWindow(browser);
  await page.evaluate("document.documentElement.dataset.platform = 'mac'");
  await page.locator("#prompt").focus();
  await press(page, "Control+b");
  expect(await hasSidebar(page)).toBe(true);
  await press(page, "Meta+b");
  await expect.poll(() => hasSidebar(page)).toBe(false);
});

test("of thousands of chats only those in view are drawn, and all can be reached", async () => {
  const titles = Array.from({ length: 3000 }, (_none, index) => ({ title: `Chat ${index}` }));
  const fill = (program: Window["program"]) => addChats(program, ...titles);
  const { page, program } = await openWindow(browser, { fill });
  const rows = page.locator(".chat-row");
  expect(await rows.count()).toBeLessThan(100);
  await chatNamed(page, "Chat 0").focus();
  await page.mouse.move(100, 400);
  await page.mouse.wheel(0, 40_000);
  const read = chatNamed(page, "Chat 1700");
  await read.waitFor();
  const place = await read.boundingBox();
  const length = () => page.locator(".sidebar-rows").evaluate(({ clientHeight }) => clientHeight);
  const before = await length();
  for (let minute = 0; minute < 30; minute += 1) {
    program.chats.tell(program.chats.add({ title: `New ${minute}` }));
  }
  await expect.poll(length).toBe(before + 30 * 24);
  expect(await read.boundingBox()).toEqual(place);
  expect(await focused(page).innerText()).toBe("Chat 0");
  await press(page, "End");
  expect(await focused(page).innerText()).toBe("Chat 2999");
  await expect.poll(() => focused(page).isVisible()).toBe(true);
  expect(await rows.count()).toBeLessThan(100);
});

test("the window closes the sidebar where there is no room, and only opens what it closed", async () => {
  const { page } = await openWindow(browser, { viewport: { width: 1000, height: 800 } });
  await resize(page, 700);
  await expect.poll(() => hasSidebar(page)).toBe(false);
  await resize(page, 820);
  expect(await hasSidebar(page)).toBe(false);
  await resize(page, 900);
  await expect.poll(() => hasSidebar(page)).toBe(true);
  await page.getByRole("button", { name: "Close sidebar" }).press("Enter");
  expect(await focused(page).getAttribute("aria-label")).toBe("Open sidebar");
  await resize(page, 700, 900);
  expect(await hasSidebar(page)).toBe(false);
});

test("in a narrow window the sidebar lies over the conversation, and makes room for a chat", async () => {
  const { page } = await openWindow(browser, {
    viewport: { width: 580, height: 800 },
    fill: (program) => addChats(program, { title: "Tides" }),
  });
  const main = page.locator("#chatWorkspace");
  await page.getByRole("button", { name: "Open sidebar" }).click();
  expect((await main.boundingBox())?.width).toBe(580);
  await chatNamed(page, "Tides").click();
  await page.locator(".toolbar-title", { hasText: "Tides" }).waitFor();
  expect(await hasSidebar(page)).toBe(false);
  await press(page, "Control+b");
  await page.getByRole("button", { name: "Search chats" }).focus();
  await press(page, "Escape");
  expect(await hasSidebar(page)).toBe(false);
});

test("the sidebar is as wide as it is drawn, and closes when it is drawn small", async () => {
  const { page } = await openWindow(browser, { viewport: { width: 1300, height: 800 } });
  const sidebar = page.locator("#sidebar");
  const draw = async (from: number, to: number) => {
    await page.mouse.move(from, 300);
    await page.mouse.down();
    await page.mouse.move(to, 300, { steps: 4 });
    await page.mouse.up();
  };
  await draw(281, 341);
  expect((await sidebar.boundingBox())?.width).toBe(340);
  await draw(341, 100);
  expect(await sidebar.isVisible()).toBe(false);
  await press(page, "Control+b");
  expect((await sidebar.boundingBox())?.width).toBe(340);
  await page.reload();
  await expect.poll(async () => (await sidebar.boundingBox())?.width).toBe(340);
});

test("projects can be put into another order, with the pointer and with keys", async () => {
  const { page } = await openWindow(browser, {
    fill: ({ projects }) => {
      for (const id of ["a", "b", "c"]) {
        projects.push({
          id,
          name: `Project ${id}`,
          cwd: `/${id}`,
          createdAt: `2026-01-0${projects.length + 1}`,
        });
      }
    },
  });
  const names = () => page.locator(".project-name").allInnerTexts();
  const heading = (name: string) => page.locator(".project-heading", { hasText: name });
  expect(await names()).toEqual(["Project c", "Project b", "Project a"]);
  await heading("Project a").dragTo(heading("Project c"), { targetPosition: { x: 60, y: 2 } });
  await expect.poll(names).toEqual(["Project a", "Project c", "Project b"]);
  await page.getByRole("button", { name: "Project a", exact: true }).focus();
  await press(page, "Alt+ArrowDown");
  await expect.poll(names).toEqual(["Project c", "Project a", "Project b"]);
  expect(await focused(page).innerText()).toBe("Project a");
  expect(await page.locator("#chatList output").textContent()).toBe("2 / 3");
});

overBoth(
  "a chat of %s that was read stays in the list of unread ones while it is open",
  async (place) => {
    const { page } = await openWindowOver(place, browser, {
      fill: (keeper) =>
        addChats(
          keeper,
          { title: "Tides", unread: true },
          { title: "Moon", unread: true },
          { title: "Sun" },
        ),
    });
    await page.getByRole("button", { name: "2 unread chats" }).click();
    expect(await chatNamed(page, "Sun").count()).toBe(0);
    await chatNamed(page, "Tides").click();
    await page.getByText("Unread (1)").waitFor();
    await chatNamed(page, "Tides").waitFor();
    await page.getByRole("button", { name: "Mark all read" }).click();
    await page.getByRole("button", { name: "Show all chats" }).first().click();
    await chatNamed(page, "Sun").waitFor();
  },
);

test("a bar shows while the user scrolls, and not when the page does", async () => {
  const titles = Array.from({ length: 80 }, (_none, index) => ({ title: `Chat ${index}` }));
  const { page } = await openWindow(browser, { fill: (program) => addChats(program, ...titles) });
  const bar = page.locator(".zundra-osb-track[data-visible]");
  await page.locator("#chatList").evaluate((list) => list.scrollTo(0, 300));
  await page.waitForFunction("document.querySelector('#chatList').scrollTop === 300");
  expect(await bar.count()).toBe(0);
  await page.mouse.move(100, 400);
  await page.mouse.wheel(0, 100);
  await bar.waitFor();
  const box = await bar.boundingBox();
  await page.mouse.move((box?.x ?? 0) + 4, (box?.y ?? 0) + (box?.height ?? 0) - 4);
  await page.mouse.down();
  await page.mouse.up();
  await chatNamed(page, "Chat 79").waitFor();
  await page.mouse.move(600, 400);
  await bar.waitFor({ state: "detached" });
});
