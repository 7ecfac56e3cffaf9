import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSystemServices } from "./system-services.ts";

let folder: string;
let services: ReturnType<typeof createSystemServices>;

/** A program that notes what it was to open. */
function program(name: string, status: number): string {
  const file = join(folder, name);
  writeFileSync(file, `#!/bin/sh\necho "${name} $*" >> "${folder}/opened"\nexit ${status}\n`);
  chmodSync(file, 0o700);
  return file;
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "opening-"));
  vi.stubEnv("PATH", folder + delimiter + process.env.PATH);
  const browser = program("browser", 0);
  services = createSystemServices(
    () => Promise.reject(new Error("none")),
    () => browser,
    "linux",
  );
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const opened = () => readFileSync(join(folder, "opened"), "utf8").split("\n").slice(0, -1);

test("an address opens in the system's browser, else in the one that shows the windows", async () => {
  program("xdg-open", 0);
  await services.openAddress("https://a.test/x");
  expect(opened()).toEqual(["xdg-open https://a.test/x"]);

  program("xdg-open", 4);
  await services.openAddress("https://a.test/y");
  expect(opened().at(-1)).toMatch(/^browser .*https:\/\/a\.test\/y$/);
  await expect(services.openAddress("mailto:a@b.test")).rejects.toThrow(
    "No program on this computer",
  );
});
