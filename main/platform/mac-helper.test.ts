import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { expect, onTestFinished, test } from "vitest";
import { resolveMacHelper } from "./mac-helper.ts";

test("only a helper that was built here, from the source beside it, is run", () => {
  const root = mkdtempSync(join(tmpdir(), "zundra-helper-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const source = "int main(void) {}";
  const folder = join(root, "resources");
  const developmentCache = join(root, "cache");
  const built = join(developmentCache, `v1-${process.arch}-${sha256(source).slice(0, 20)}`);
  for (const path of [folder, built]) mkdirSync(path, { recursive: true });
  writeFileSync(join(folder, "helper.m"), source);
  const stamp = (path: string, arch: string = process.arch) =>
    writeFileSync(
      join(path, "BUILD.json"),
      JSON.stringify({ format: 1, sourceSha256: sha256(source), arch }),
    );
  const places = { name: "helper", folder, buildPrefix: "v1-", platform: "darwin" } as const;
  const helper = join(built, "helper");
  writeFileSync(helper, "");
  chmodSync(helper, 0o755);
  stamp(built);
  expect(resolveMacHelper(places)).toBeUndefined();
  expect(resolveMacHelper({ ...places, developmentCache })).toBe(helper);
  expect(resolveMacHelper({ ...places, developmentCache, platform: "linux" })).toBeUndefined();
  stamp(built, "another");
  expect(resolveMacHelper({ ...places, developmentCache })).toBeUndefined();
  stamp(built);
  chmodSync(helper, 0o644);
  expect(resolveMacHelper({ ...places, developmentCache })).toBeUndefined();
  chmodSync(helper, 0o755);
  stamp(folder);
  // An installed one counts alone, and this one leads elsewhere.
  symlinkSync(helper, join(folder, "helper"));
  expect(resolveMacHelper({ ...places, developmentCache })).toBeUndefined();
});
