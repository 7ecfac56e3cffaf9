import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findDesktopApp } from "./desktop-apps.ts";

test("an app in the user's own folder is found with its version, and only on macOS", () => {
  const home = mkdtempSync(join(tmpdir(), "zundra-apps-"));
  vi.stubEnv("HOME", home);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  const contents = join(home, "Applications/Codex.app/Contents");
  const engine = join(contents, "Resources/codex");
  mkdirSync(join(contents, "Resources"), { recursive: true });
  writeFileSync(
    join(contents, "Info.plist"),
    "<dict><key>CFBundleVersion</key>\n<string>12</string>" +
      "<key>CFBundleShortVersionString</key><string>1.2</string></dict>",
  );
  // Another app by that name has no engine.
  expect(findDesktopApp("codex-app", "darwin")).toBeUndefined();
  writeFileSync(engine, "");
  expect(findDesktopApp("codex-app", "darwin")).toEqual({ version: "1.2", build: "12", engine });
  expect(findDesktopApp("codex-app", "linux")).toBeUndefined();
});
