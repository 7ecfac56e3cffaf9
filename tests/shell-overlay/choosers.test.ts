import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { Browser, Frame, Page } from "playwright-core";
import { englishWords } from "../../packages/shell/src/in-page/overlay/labels.ts";
import type { FolderListing } from "../../packages/shell/src/in-page/overlay/messages.ts";
import { createDialogs } from "../../packages/shell/src/overlay/dialogs.ts";
import { folders } from "../../packages/shell/src/overlay/folders.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openLayerPage, type LayerPage } from "./layer-page.ts";

let browser: Browser;
let layerPage: LayerPage;
let page: Page;
let home: string;

beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

beforeEach(async () => {
  home = await realpath(await mkdtemp(join(tmpdir(), "choosers-")));
  await mkdir(join(home, "Reports"));
  await symlink("Reports", join(home, "Shortcut"));
  await symlink("nowhere", join(home, "Lost"));
  for (const name of ["photo 10.png", "photo 2.png", "notes.md", ".secret", "Reports/june.md"]) {
    await writeFile(join(home, name), "");
  }
  layerPage = await openLayerPage(browser, "");
  ({ page } = layerPage);
});
afterEach(async () => {
  await page.context().close();
  await rm(home, { recursive: true });
});

function open(files = folders) {
  const { layer, window } = layerPage;
  const createHostWindow = vi.fn<() => never>();
  const dialogs = createDialogs(layer, { words: () => englishWords, createHostWindow, files });
  return { dialogs, window };
}

async function press(...keys: readonly string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

function names(chooser: Frame): Promise<string[]> {
  return chooser.locator("[role=option] .name").allTextContents();
}

test("files are chosen across folders, links to folders included", async () => {
  const { dialogs, window } = open();
  const chosen = dialogs.chooseFiles(window, { several: true, defaultPath: home });
  const chooser = await layerPage.overlay();
  await chooser.getByRole("listbox").waitFor();
  const visible = ["Reports", "Shortcut", "notes.md", "photo 2.png", "photo 10.png"];
  expect(await names(chooser)).toEqual(visible);
  await chooser.getByLabel("Show hidden files").check();
  expect(await names(chooser)).toContain(".secret");

  await chooser.getByText("Shortcut").dblclick();
  await chooser.getByText("june.md").waitFor();
  await press("Backspace");
  await chooser.getByText("photo 2.png").click();
  await press("Shift+ArrowDown", "Enter");
  expect(await chosen).toEqual([join(home, "photo 2.png"), join(home, "photo 10.png")]);
});

test("a folder chooser makes a folder, and shows no files", async () => {
  const { dialogs, window } = open();
  const options = { folders: true, mayCreateFolder: true, defaultPath: home };
  const chosen = dialogs.chooseFiles(window, options);
  const chooser = await layerPage.overlay();
  await chooser.getByRole("button", { name: "New Folder" }).click();
  expect(await names(chooser)).toEqual(["Reports", "Shortcut"]);
  await page.keyboard.type("Reports");
  await press("Enter");
  await chooser.getByText("“Reports” already exists.").waitFor();
  await page.keyboard.type(" 2");
  await press("Enter");
  await chooser.getByRole("button", { name: "Choose “Reports 2”" }).click();
  expect(await chosen).toEqual([join(home, "Reports 2")]);
});

test("the folder is taken that the button names, and none is selected by itself", async () => {
  await mkdir(join(home, "Reports", "Drafts"));
  const { dialogs, window } = open();
  const chosen = dialogs.chooseFiles(window, { folders: true, defaultPath: home });
  const chooser = await layerPage.overlay();
  const selected = chooser.getByRole("option", { selected: true });
  await chooser.getByRole("button", { name: `Choose “${basename(home)}”` }).waitFor();
  expect(await selected.count()).toBe(0);
  await press("ArrowDown");
  await chooser.getByRole("button", { name: "Choose “Reports”" }).waitFor();
  await press("Enter");
  await chooser.getByText("Drafts").waitFor();
  await press("Backspace");
  await chooser.getByText("Shortcut").waitFor();
  expect(await selected.textContent()).toContain("Reports");
  await press("Enter");
  await chooser.getByText("Drafts").waitFor();
  expect(await selected.count()).toBe(0);
  await chooser.getByRole("listbox", { name: "Reports" }).waitFor();
  await press("Enter");
  expect(await chosen).toEqual([join(home, "Reports")]);

  // The next one begins beside it.
  await expect.poll(() => page.frames().length).toBe(1);
  const next = dialogs.chooseFiles(window, { folders: true });
  const beside = await layerPage.overlay();
  await beside.getByRole("option", { name: "Reports", selected: false }).waitFor();
  await press("Escape");
  expect(await next).toBeUndefined();
});

test("each purpose and each project begins where the user chose last for it", async () => {
  const { dialogs, window } = open();
  const where = async (title: string, firstFolder: string) => {
    const chosen = dialogs.chooseFiles(window, { title, firstFolder });
    const chooser = await layerPage.overlay();
    const name = await chooser.getByRole("listbox").getAttribute("aria-label");
    return { chooser, name, chosen };
  };
  const first = await where("Attach", home);
  expect(first.name).toBe(basename(home));
  await first.chooser.getByText("Reports").waitFor();
  await press("r", "e", "Enter");
  await first.chooser.getByText("june.md").waitFor();
  await press("j", "u", "Enter");
  await first.chosen;
  for (const [title, folder, name] of [
    ["Attach", home, "Reports"],
    ["Export", home, basename(home)],
    ["Attach", tmpdir(), basename(tmpdir())],
  ] as const) {
    await expect.poll(() => page.frames().length).toBe(1);
    const next = await where(title, folder);
    expect(next.name).toBe(name);
    await press("Escape");
    await next.chosen;
  }
});

test("names are typed folder after folder, without a pause", async () => {
  const { dialogs, window } = open();
  const chosen = dialogs.chooseFiles(window, { defaultPath: home });
  const chooser = await layerPage.overlay();
  await chooser.getByText("Reports").waitFor();
  await press("r", "e", "Enter");
  await chooser.getByText("june.md").waitFor();
  await press("j", "u", "Enter");
  expect(await chosen).toEqual([join(home, "Reports/june.md")]);
});

test("a path is typed or pasted in the place of walking there", async () => {
  const { dialogs, window } = open();
  const chosen = dialogs.chooseFiles(window, { defaultPath: home });
  const chooser = await layerPage.overlay();
  const path = chooser.getByRole("textbox", { name: "Path" });
  await press("/");
  expect(await path.inputValue()).toBe("/");
  await path.fill(join(home, "Repots"));
  await press("Enter");
  await chooser.getByText("This folder doesn't exist.").waitFor();

  await chooser.getByRole("button", { name: "Computer" }).click();
  await press("/");
  await path.fill(`"${join(home, "Reports", "june.md")}"`);
  await press("ControlOrMeta+a", "ControlOrMeta+x", "Escape", "ControlOrMeta+v", "Enter");
  await chooser.getByRole("option", { name: "june.md", selected: true }).waitFor();
  await press("Enter");
  expect(await chosen).toEqual([join(home, "Reports", "june.md")]);
});

test("saving adds the missing extension and asks before it replaces a file", async () => {
  const { dialogs, window } = open();
  const chosen = dialogs.chooseSavePath(window, {
    defaultPath: join(home, "draft.md"),
    filters: [{ name: "Markdown", extensions: ["md"] }],
  });
  const chooser = await layerPage.overlay();
  const name = chooser.getByRole("textbox", { name: "Name" });
  // Only the name is selected, so that typing leaves the extension.
  await page.keyboard.type("notes");
  expect(await name.inputValue()).toBe("notes.md");
  await press("Enter");
  await chooser.getByRole("alertdialog", { name: "“notes.md” already exists." }).waitFor();
  await press("Escape");
  await name.fill("Reports");
  await press("Enter");
  await chooser.getByText("june.md").waitFor();
  await name.fill("june");
  await press("Enter");
  await chooser.getByRole("button", { name: "Replace" }).click();
  expect(await chosen).toBe(join(home, "Reports", "june.md"));
});

test("a folder of 10,000 files draws few rows and finds a name that is typed", async () => {
  const entries = Array.from({ length: 10_000 }, (_, index) => ({
    name: `file ${index}.txt`,
    folder: false,
  }));
  const list = async (path: string): Promise<FolderListing> => ({ path, steps: [], entries });
  const { dialogs, window } = open({ ...folders, list });
  const chosen = dialogs.chooseFiles(window, { defaultPath: home });
  const chooser = await layerPage.overlay();
  await chooser.getByRole("listbox").waitFor();
  await press("End");
  await chooser.getByText("file 9999.txt").waitFor();
  expect((await names(chooser)).length).toBeLessThan(100);
  await page.keyboard.type("file 4321");
  await press("Enter");
  expect(await chosen).toEqual([join(home, "file 4321.txt")]);
});

/** The disk, but for a folder that nobody may read: tests often run as root, who may. */
async function listAllButReports(path: string, entry?: string): Promise<FolderListing> {
  const listing = await folders.list(path, entry);
  return entry === "Reports" ? { ...listing, entries: [], problem: "forbidden" } : listing;
}

test("a folder that can't be read says so and can't be chosen", async () => {
  const { dialogs, window } = open({ ...folders, list: listAllButReports });
  const chosen = dialogs.chooseFiles(window, { folders: true, defaultPath: home });
  const chooser = await layerPage.overlay();
  await press("r", "Enter");
  await chooser.getByText("You don't have permission for this folder.").waitFor();
  expect(await chooser.getByRole("button", { name: "Choose “Reports”" }).isDisabled()).toBe(true);
  await press("Escape");
  expect(await chosen).toBeUndefined();
});
