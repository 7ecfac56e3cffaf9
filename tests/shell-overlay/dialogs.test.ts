import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Browser, Frame, Page } from "playwright-core";
import type { ShellWindow } from "../../packages/shell/src/desktop-shell.ts";
import { englishWords } from "../../packages/shell/src/in-page/overlay/labels.ts";
import { createDialogs } from "../../packages/shell/src/overlay/dialogs.ts";
import { createMenus } from "../../packages/shell/src/overlay/menus.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openLayerPage, type LayerPage } from "./layer-page.ts";

let browser: Browser;

beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

const body = `<button id="under" onclick="this.textContent = 'pressed'">Under</button>
  <dialog id="modal"><input id="field"></dialog>`;
const question = {
  type: "question",
  message: "Copy this conversation?",
  detail: "Its files stay on this device.",
  buttons: ["Cancel", "Copy", "Copy All"],
  defaultButton: 1,
  cancelButton: 0,
} as const;

function dialogsOf({ layer }: LayerPage, createHostWindow = vi.fn<() => Promise<ShellWindow>>()) {
  return createDialogs(layer, { words: () => englishWords, createHostWindow });
}

function focusedText(frame: Frame | Page): Promise<string> {
  return frame.evaluate("document.activeElement.textContent || document.activeElement.id");
}

test("a message box keeps keys and focus to itself and answers with its buttons", async () => {
  const layerPage = await openLayerPage(browser, body);
  const { page, window, overlay } = layerPage;
  const dialogs = dialogsOf(layerPage);
  await page.evaluate("modal.showModal(), field.focus()");

  // The key that brings the question up is still held when it is there.
  await page.keyboard.down("Enter");
  const first = dialogs.showMessage(window, question);
  const second = dialogs.showMessage(window, question);
  const third = dialogs.showMessage(window, { ...question, defaultButton: 2 });
  const box = await overlay();
  await box.getByRole("alertdialog", { name: question.message }).waitFor();
  expect(await focusedText(box)).toBe("Copy");
  expect(await page.evaluate("frames.length")).toBe(0);
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  // A dialog of the page that opens later lies below, too.
  await page.evaluate("modal.close(), modal.showModal()");
  await page.waitForFunction("document.activeElement.localName === 'zundra-layer'");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  expect(await focusedText(box)).toBe("Cancel");
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Enter");
  expect(await first).toBe(2);
  await page.keyboard.press("Escape");
  expect(await second).toBe(0);
  await page.frames()[1]!.getByRole("button", { name: "Copy", exact: true }).click();
  expect(await third).toBe(1);
  expect(await focusedText(page)).toBe("field");
  await page.context().close();
});

test("a lost page answers its message box as cancelled, and a window of its own ends with it", async () => {
  const layerPage = await openLayerPage(browser, body);
  const { page, window, overlay } = layerPage;
  const host = Object.assign(window, { show: vi.fn<() => void>(), destroy: vi.fn<() => void>() });
  const dialogs = dialogsOf(layerPage, vi.fn<() => Promise<ShellWindow>>().mockResolvedValue(host));

  const answer = dialogs.showMessage(undefined, { message: "Sure?", buttons: ["Delete", "Keep"] });
  await overlay();
  expect(host.destroy).not.toHaveBeenCalled();
  await page.reload();
  // No button: none was named for this case.
  expect(await answer).toBe(-1);
  expect(host.destroy).toHaveBeenCalledOnce();
  await page.context().close();
});

interface AxeResult {
  violations: { id: string; nodes: { html: string }[] }[];
}

const runOnly = ["wcag2a", "wcag2aa", "wcag21aa", "wcag22aa"];
const axe = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");

test.each(["light", "dark"] as const)("menus and dialogs are accessible in %s", async (theme) => {
  const layerPage = await openLayerPage(browser, body, { colorScheme: theme });
  const { page, window, layer, overlay } = layerPage;
  const dialogs = dialogsOf(layerPage);
  const menus = createMenus(layer, {
    words: () => englishWords,
    roles: { supports: () => true, perform: async () => undefined },
    windows: () => [window],
  });
  const items = [{ role: "copy" }, { role: "cut", enabled: false }, { role: "help" }] as const;
  menus.setApplicationMenu([{ label: "Edit", submenu: items }, { label: "Help" }]);
  await layerPage.told();
  const folder = import.meta.dirname;

  const surfaces: Record<string, () => unknown> = {
    "menu bar": () => page.keyboard.press("F10").then(() => page.keyboard.press("ArrowDown")),
    "pop-up menu": () => menus.popUp(window, items),
    "message box": () => dialogs.showMessage(window, { ...question, title: "Copy" }),
    "about panel": () => dialogs.showAbout(window, { name: "Zundra", version: "1", credits: "Us" }),
    "file chooser": () => dialogs.chooseFiles(window, { several: true, defaultPath: folder }),
    "save chooser": () => dialogs.chooseSavePath(window, { defaultPath: `${folder}/new.txt` }),
  };
  const found: string[] = [];
  for (const [name, open] of Object.entries(surfaces)) {
    const closed = open();
    const frame = await overlay();
    await frame.locator(".surface > *").first().waitFor();
    await frame.evaluate("Promise.all(document.getAnimations().map((one) => one.finished))");
    await frame.evaluate(axe);
    // The frame is no page of its own, so it has no title.
    const rules = { "document-title": { enabled: false } };
    const { violations } = await frame.evaluate<AxeResult>(
      `axe.run(document.body.lastChild, ${JSON.stringify({ runOnly, rules })})`,
    );
    for (const { id, nodes } of violations) found.push(name, id, ...nodes.map((node) => node.html));
    while (page.frames()[1]) await page.keyboard.press("Escape");
    await closed;
  }
  expect(found).toEqual([]);
  await page.context().close();
});
