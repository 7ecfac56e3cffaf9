import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { Browser, Page } from "playwright-core";
import type { MenuItem, ShellWindow } from "../../packages/shell/src/desktop-shell.ts";
import { englishWords } from "../../packages/shell/src/in-page/overlay/labels.ts";
import { createMenus, type OverlayMenus } from "../../packages/shell/src/overlay/menus.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openLayerPage, type LayerPage } from "./layer-page.ts";

let browser: Browser;
let layerPage: LayerPage;
let page: Page;
let window: ShellWindow;
let menus: OverlayMenus;
let words = englishWords;
const used = vi.fn<(name: string) => void>();

const item = (label: string, more: object = {}): MenuItem => ({
  label,
  click: () => used(label),
  ...more,
});

const applicationMenu: MenuItem[] = [
  {
    label: "File",
    submenu: [
      item("New Chat", { accelerator: "CmdOrCtrl+N" }),
      item("Settings", { accelerator: "CmdOrCtrl+," }),
      item("Reset", { accelerator: "CmdOrCtrl+Shift+0" }),
      item("Locked", { accelerator: "CmdOrCtrl+J", enabled: false }),
      item("Search", { accelerator: "CmdOrCtrl+K" }),
      { type: "separator" },
      { role: "close" },
    ],
  },
  { label: "View", submenu: [{ role: "zoom-in" }, { role: "services" }] },
  item("Help"),
];

beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

beforeEach(async () => {
  used.mockClear();
  layerPage = await openLayerPage(
    browser,
    `<textarea id="field">text</textarea>${"<br>".repeat(100)}
     <script>
       const seen = [];
       for (const type of ["keydown", "pointerdown", "click", "wheel"]) {
         addEventListener(type, (event) => seen.push(event.key ?? type), true);
       }
     </script>`,
  );
  ({ page, window } = layerPage);
  menus = createMenus(layerPage.layer, {
    words: () => words,
    roles: {
      supports: (role) => role !== "services",
      perform: async (role) => used(role),
    },
    windows: () => [window],
    platform: "linux",
  });
  menus.setApplicationMenu(applicationMenu);
  await layerPage.told();
  await page.locator("#field").focus();
});
afterEach(() => page.context().close());

async function press(...keys: readonly string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

/** What has the focus, in the menu or, without one, in the page. */
async function focused(): Promise<string> {
  const read = `document.activeElement.querySelector('.label')?.textContent ||
    document.activeElement.id || document.activeElement.textContent`;
  // The menu may be gone and its frame still be in the list.
  const inMenu = await page
    .frames()[1]
    ?.evaluate<string>(read)
    .catch(() => undefined);
  return inMenu ?? page.evaluate<string>(read);
}

test("the menu bar opens with a tap on Alt or F10 and is used with the arrow keys", async () => {
  await press("Alt");
  await layerPage.overlay();
  expect(await focused()).toBe("File");
  await press("ArrowDown", "End");
  expect(await focused()).toBe("Close Window");
  await press("ArrowRight");
  expect(await focused()).toBe("Zoom In");
  // An item that can't be used here is skipped, so the first one comes again.
  await press("ArrowDown");
  expect(await focused()).toBe("Zoom In");
  await press("Escape");
  expect(await focused()).toBe("View");
  await press("Escape");
  expect(await focused()).toBe("field");

  await press("F10", "f", "s", "Enter");
  await vi.waitFor(() => expect(used).toHaveBeenCalledExactlyOnceWith("Settings"));
  expect(await focused()).toBe("field");
  expect(await page.evaluate("seen")).toEqual(["Alt", "F10"]);
});

test("a pop-up menu stays in the window, opens submenus and closes one layer at a time", async () => {
  const items = [item("Copy"), item("More", { submenu: [item("Pin", { checked: true })] })];
  const closed = menus.popUp(window, items, { x: 890, y: 630 });
  const menu = await layerPage.overlay();
  const more = menu.getByRole("menuitem", { name: "More" });
  const pin = menu.getByRole("menuitemcheckbox", { name: "Pin", checked: true });
  const box = await menu.getByRole("menu").boundingBox();
  expect(box!.x + box!.width).toBeLessThan(900);
  expect(box!.y + box!.height).toBeLessThan(640);

  await press("m", "ArrowRight");
  expect(await focused()).toBe("Pin");
  await press("Escape");
  expect(await focused()).toBe("More");
  await more.hover();
  await pin.click();
  await closed;
  expect(used).toHaveBeenCalledExactlyOnceWith("Pin");
});

test("in a right-to-left language submenus open to the left", async () => {
  words = { ...englishWords, rightToLeft: true };
  const closed = menus.popUp(window, [item("More", { submenu: [item("Pin")] })], { x: 450, y: 9 });
  words = englishWords;
  const menu = await layerPage.overlay();
  await press("ArrowDown", "ArrowLeft");
  const [outer, inner] = await Promise.all(
    [0, 1].map((index) => menu.getByRole("menu").nth(index).boundingBox()),
  );
  expect(outer!.x + outer!.width).toBe(450);
  expect(inner!.x + inner!.width).toBeLessThan(outer!.x + 10);
  await press("ArrowRight", "Escape");
  await closed;
});

test("a menu that was asked for by a key begins at its first entry", async () => {
  for (const [pointerType, expected] of [
    ["mouse", ""],
    ["", "One"],
  ] as const) {
    const options = `{ bubbles: true, pointerType: "${pointerType}" }`;
    await page.evaluate(`field.dispatchEvent(new PointerEvent("contextmenu", ${options}))`);
    const closed = menus.popUp(window, [item("One")], undefined, "Edit");
    const overlay = await layerPage.overlay();
    await overlay.getByRole("menu", { name: "Edit" }).waitFor();
    const chosen = overlay.locator("[role=menuitem]:focus");
    expect((await chosen.allTextContents()).join("")).toBe(expected);
    await press("Escape");
    await closed;
  }
});

test("a click beside a menu closes it without reaching the page, and so does the next menu", async () => {
  const first = menus.popUp(window, [item("One")], { x: 10, y: 300 });
  await layerPage.overlay();
  // The wheel goes to what the browser has drawn last.
  await page.evaluate("new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn, 50)))");
  await page.mouse.move(30, 20);
  await page.mouse.wheel(0, 100);
  await page.mouse.click(30, 20);
  await first;
  const second = menus.popUp(window, [item("Two")]);
  const third = menus.popUp(window, [item("Three")]);
  await second;
  await press("ArrowDown", "Enter");
  await third;
  expect(used).toHaveBeenCalledExactlyOnceWith("Three");
  expect(await page.evaluate("[...seen, scrollY]")).toEqual([0]);
});

test.each([
  { keys: "Control+n", uses: ["New Chat"] },
  { keys: "Control+Shift+Digit0", uses: ["Reset"] },
  { keys: "Control+=", uses: ["zoom-in"] },
  { keys: "Control+w", uses: ["close"] },
  { keys: "Control+n", script: "event.stopPropagation()", uses: ["New Chat"] },
  { keys: "Control+n", script: "event.preventDefault()", uses: [] },
  { keys: "Control+j", uses: [] },
  { keys: "Control+Alt+n", uses: [] },
])("without an open menu $keys uses $uses, after the page's $script", async (row) => {
  const { keys, uses, script = "" } = row;
  await page.evaluate(`field.onkeydown = (event) => { if (event.key === "n") { ${script} } }`);
  await press(keys);
  // Pressed after it, this one arrives after it.
  await press("Control+,");
  await vi.waitFor(() => expect(used).toHaveBeenLastCalledWith("Settings"));
  expect(used.mock.calls.flat()).toEqual([...uses, "Settings"]);
});

test("keys of a frame are the page's too, and the menu has what it leaves alone", async () => {
  await page.evaluate(`onkeydown = (event) => { if (event.key === "k") event.preventDefault() }`);
  const held = { ctrlKey: true, shiftKey: false, altKey: false, metaKey: false };
  menus.useKeys(window, { key: "k", code: "KeyK", keyCode: 75, ...held });
  // As a Russian keyboard tells it.
  menus.useKeys(window, { key: "т", code: "KeyN", keyCode: 78, ...held });
  await vi.waitFor(() => expect(used.mock.calls).toEqual([["New Chat"]]));
  expect(await page.evaluate("seen")).toEqual(["k", "т"]);
});

test("a page that is loaded again has its menu, and loses what was open", async () => {
  const closed = menus.popUp(window, [item("One")]);
  await layerPage.overlay();
  await page.reload();
  await closed;
  await vi.waitFor(async () => {
    await press("Control+n");
    expect(used).toHaveBeenCalledWith("New Chat");
  });
});
