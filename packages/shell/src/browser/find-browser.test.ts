import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findBrowser } from "./find-browser.ts";

test.each([
  ["linux", "PATH", "google-chrome"],
  ["win32", "ProgramFiles", "Google/Chrome/Application/chrome.exe"],
  ["win32", "ProgramFiles(x86)", "Microsoft/Edge/Application/msedge.exe"],
] as const)("on %s a browser is found below %s", (platform, variable, program) => {
  const folder = mkdtempSync(join(tmpdir(), "browsers-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, program);
  const find = () => findBrowser(platform, { [variable]: folder });
  expect(find).toThrow("Please install Chromium");
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "", { mode: 0o755 });
  expect(find()).toBe(file);
});
