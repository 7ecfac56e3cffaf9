import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import type { AppSnapshot } from "./app-snapshot.ts";
import { resolveAgentLifecycleHelper } from "./lifecycle-helper.ts";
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

test("only a helper that was built here, from the source beside it, is run", () => {
  const source = "int main(void) {}";
  const own = join(folder, "resources/agent-lifecycle");
  const developmentCache = join(folder, "cache");
  const built = join(developmentCache, `appkit-v1-${process.arch}-${sha256(source).slice(0, 20)}`);
  for (const path of [own, built]) mkdirSync(path, { recursive: true });
  writeFileSync(join(own, "agent-lifecycle.m"), source);
  const places = { resourcesFolder: join(folder, "resources"), platform: "darwin" } as const;
  const stamp = (path: string, arch: string = process.arch) =>
    writeFileSync(
      join(path, "BUILD.json"),
      JSON.stringify({ format: 1, sourceSha256: sha256(source), arch }),
    );
  const helper = writeHelper(join(built, "agent-lifecycle"), "");
  stamp(built);
  expect(resolveAgentLifecycleHelper(places)).toBeUndefined();
  expect(resolveAgentLifecycleHelper({ ...places, developmentCache })).toBe(helper);
  stamp(built, "another");
  expect(resolveAgentLifecycleHelper({ ...places, developmentCache })).toBeUndefined();
  stamp(built);
  stamp(own);
  // An installed one counts alone, and this one leads elsewhere.
  symlinkSync(helper, join(own, "agent-lifecycle"));
  expect(resolveAgentLifecycleHelper({ ...places, developmentCache })).toBeUndefined();
});
