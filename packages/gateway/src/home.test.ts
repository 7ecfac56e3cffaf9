import { lstatSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { prepareZundraHome } from "./home.ts";

test("the home is its owner's alone, also where others could look in before; a link is refused", () => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-home-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const home = join(folder, "new", "home");
  const mode = () => lstatSync(home).mode & 0o777;
  prepareZundraHome(home);
  expect(mode()).toBe(0o700);

  rmSync(home, { recursive: true });
  mkdirSync(home, { mode: 0o755 });
  prepareZundraHome(home);
  expect(mode()).toBe(0o700);

  symlinkSync(home, join(folder, "link"));
  expect(() => prepareZundraHome(join(folder, "link"))).toThrow("redirected");
});
