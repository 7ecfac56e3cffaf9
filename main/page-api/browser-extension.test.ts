import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { PageCaller } from "./guard.ts";
import { browserExtensionOperations } from "./browser-extension.ts";

test("the extension is saved where the user wants it", async () => {
  const home = mkdtempSync(join(tmpdir(), "zundra-extension-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  mkdirSync(join(home, "extensions"));
  writeFileSync(join(home, "extensions/zundra-browser-extension.zip"), "zip");
  const chosen = [undefined, join(home, "mine.zip")];
  const shown: string[] = [];
  const { "browser:save-extension": save } = browserExtensionOperations({
    application: { resourcesFolder: home, downloadsFolder: home },
    dialogs: { chooseSavePath: async () => chosen.shift() },
    system: { openAddress: async () => {}, revealFile: (path) => void shown.push(path) },
  });
  const page = { window: {} } as PageCaller;
  expect(await save(page)).toEqual({ saved: false });
  const path = join(home, "mine.zip");
  expect(await save(page)).toEqual({ saved: true, path });
  expect(readFileSync(path, "utf8")).toBe("zip");
  expect(shown).toEqual([path]);
});
