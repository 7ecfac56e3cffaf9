import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import type { AppSnapshot } from "./app-snapshot.ts";
import { MacAppDriver } from "./mac-app-driver.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-apps-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
});

function writeHelper(path: string, text: string): string {
  writeFileSync(path, `#!/bin/sh\n${text}\n`);
  chmodSync(path, 0o755);
  return path;
}

const claude = {
  target: "claude-app",
  installed: true,
  processes: [],
  bundlePath: "/Applications/Claude.app",
  bundleIdentifier: "claude",
  identity: "1",
};
const { signal } = new AbortController();

test("an app is asked through the helper, with what was seen of it", async () => {
  const script = `
case "$1" in
  inspect) echo '{"format": 1, "ok": true, "application": ${JSON.stringify(claude)}}' ;;
  quit) [ "$3" = '${JSON.stringify({ ...claude, name: "Claude" })}' ] && echo '{"format": 1, "ok": true, "requested": true}' ;;
  *) echo '{"format": 1, "ok": true}' ;;
esac`;
  const driver = new MacAppDriver(writeHelper(join(folder, "helper"), script));
  const app = await driver.inspect("claude-app", signal);
  expect(app).toEqual({ ...claude, name: "Claude" });
  const known: AppSnapshot = { ...claude, installed: true, target: "claude-app", name: "Claude" };
  expect(await driver.requestQuit(known, signal)).toBe(true);
  expect(await driver.open(app, signal)).toBe(false);
});

test.each([
  { format: 2, ok: true, application: claude },
  { format: 1, ok: true, application: { ...claude, target: "codex-app" } },
  { format: 1, ok: true, application: { ...claude, identity: "" } },
])("an answer of another form tells nothing: %j", async (answer) => {
  const helper = writeHelper(join(folder, "helper"), `echo '${JSON.stringify(answer)}'`);
  const asked = new MacAppDriver(helper).inspect("claude-app", signal);
  await expect(asked).rejects.toThrow("could not be verified");
});
