import {
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { ZundraLocalSettings } from "./local-settings.ts";

let root: string;
let settings: ZundraLocalSettings;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "zundra-settings-"));
  settings = new ZundraLocalSettings(root);
});
afterEach(() => rmSync(root, { recursive: true }));

const empty = { allow: [], ask: [], deny: [] };
const reload = "Local settings changed. Reload before saving.";

it("saves rules for the revision that was read, and for no other", () => {
  expect(settings.read()).toEqual({ permissions: empty });
  expect(() => settings.save(empty, "0".repeat(64))).toThrow(reload);

  const first = settings.save({ ...empty, deny: [" command(rm) "] }, undefined);
  const text = '{"format":1,"permissions":{"allow":[],"ask":[],"deny":["command(rm)"]}}';
  expect(readFileSync(settings.path, "utf8")).toBe(text);
  expect(statSync(settings.path).mode & 0o777).toBe(0o600);
  expect(settings.read()).toEqual(first);

  expect(() => settings.save(empty, undefined)).toThrow(reload);
  const second = settings.save(empty, first.revision);
  expect(() => settings.save(empty, first.revision)).toThrow(reload);
  expect(settings.read()).toEqual(second);
  expect(readdirSync(root)).toHaveLength(1);
});

it.each([
  ["{", SyntaxError],
  ["null", "Zundra local settings use an unknown format."],
  ['{"format":2}', "Zundra local settings use an unknown format."],
  ['{"format":1,"permissions":{"deny":["rm"]}}', "Use action(target) for each permission rule."],
  [" ".repeat(1_500_001), "Zundra local settings were redirected or exceed their limit."],
])("reports a file that it can't use, and leaves it as it is", (text, problem) => {
  writeFileSync(settings.path, text);
  expect(() => settings.read()).toThrow(problem);
  expect(() => settings.save(empty, undefined)).toThrow(problem);
  expect(readFileSync(settings.path, "utf8")).toBe(text);
});

it("never saves more than it can read again", () => {
  const deny = Array.from({ length: 200 }, (_, index) => `command(${index}${"界".repeat(1980)})`);
  const tooLarge = "Zundra local settings were redirected or exceed their limit.";
  expect(() => settings.save({ ask: deny, allow: deny, deny }, undefined)).toThrow(tooLarge);
  expect(readdirSync(root)).toEqual([]);
});

it("does not follow a second name of another file", () => {
  writeFileSync(join(root, "other"), '{"format":1,"permissions":{}}');
  linkSync(join(root, "other"), settings.path);
  expect(() => settings.read()).toThrow("Zundra local settings were redirected");
});
