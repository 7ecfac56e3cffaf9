import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Browser } from "playwright-core";
import type { MenuRole } from "../../packages/shell/src/desktop-shell.ts";
import { createRoleActions } from "../../packages/shell/src/overlay/role-actions.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openLayerPage } from "./layer-page.ts";

let browser: Browser;

beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

test("editing roles act on the focused field, and zooming on the whole page", async () => {
  const { page, window, sendToPage } = await openLayerPage(
    browser,
    `<textarea id="field">one two</textarea>`,
    { viewport: null },
  );
  const roles = createRoleActions({
    windows: { all: () => [window] },
    quit: vi.fn<() => void>(),
    showAbout: vi.fn<() => void>(),
    edit: (_, command) =>
      sendToPage("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] }),
    sendToPage: (_, method, parameters) => sendToPage(method, parameters),
    sendToBrowser: vi.fn<() => never>(),
  });
  const perform = async (...names: readonly MenuRole[]) => {
    for (const name of names) await roles.perform(name, window);
  };
  const text = () => page.locator("#field").inputValue();

  await page.locator("#field").focus();
  await perform("select-all", "cut");
  expect(await text()).toBe("");
  await perform("paste", "paste-and-match-style");
  expect(await text()).toBe("one twoone two");
  await perform("undo");
  expect(await text()).toBe("one two");

  const width = () => page.evaluate<number>("innerWidth");
  const before = await width();
  await perform("zoom-in", "zoom-in");
  await vi.waitFor(async () => expect(await width()).toBe(Math.floor(before / 1.25)));
  await perform("reset-zoom");
  await vi.waitFor(async () => expect(await width()).toBe(before));
  await page.context().close();
});
