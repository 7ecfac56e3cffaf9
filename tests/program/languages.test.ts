import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { RunningProgram } from "./running-program.ts";

const patience = { timeout: 30_000 };

let folder: string;
let program: RunningProgram;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "zundra-languages-"));
  const german = { LC_ALL: "", LC_MESSAGES: "", LANGUAGE: "", LANG: "de_DE.UTF-8" };
  program = await RunningProgram.start(join(folder, "home"), [], german);
});
afterEach(async () => {
  await program.kill();
  await vi.waitFor(() => rmSync(folder, { recursive: true, force: true }), patience);
});

const openMenuBar = () =>
  program.do(async ({ shell, pageOf }) => {
    const [window] = shell.windows.all();
    const key = { key: "F10", code: "F10", windowsVirtualKeyCode: 121 };
    for (const type of ["rawKeyDown", "keyUp"]) {
      const page = window && pageOf(window);
      await page?.session.send("Input.dispatchKeyEvent", { type, ...key });
    }
  });

/** All texts in the first window, also those that the shell lays over the page. */
const shownTexts = () =>
  program.do(async ({ shell, pageOf }) => {
    const [window] = shell.windows.all();
    const page = window && pageOf(window);
    return JSON.stringify(await page?.session.send("DOM.getDocument", { depth: -1, pierce: true }));
  });

test("page and menus speak the system's language until another one is chosen", async () => {
  await program.pageIsThere();
  const look = "[document.documentElement.lang, document.documentElement.dir]";
  await vi.waitFor(async () => expect(await program.inPage(look)).toEqual(["de", "ltr"]), patience);
  await program.signIn("Ada");
  const choose = (language: string) =>
    program.inPage(`zundra.settings.update({ language: "${language}" })`);
  await vi.waitFor(() => choose("ar"), patience);
  await vi.waitFor(async () => expect(await program.inPage(look)).toEqual(["ar", "rtl"]), patience);
  await openMenuBar();
  // "Where should we start?" on the page, "Edit" in the menu bar.
  for (const text of ["من أين نبدأ؟", "تعديل"]) {
    await vi.waitFor(async () => expect((await shownTexts()).includes(text)).toBe(true), patience);
  }
});
