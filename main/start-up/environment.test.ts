import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { takeEnvironment } from "./environment.ts";
import { toolSearchPath } from "./tool-search-path.ts";

test("tools are found where the user has them, and never among our own development tools", () => {
  const home = mkdtempSync(join(tmpdir(), "zundra-path-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  for (const version of ["v18.20.1", "v22.3.0", "v9.1.0"]) {
    mkdirSync(join(home, ".nvm/versions/node", version), { recursive: true });
  }
  const path = "/z:/program/node_modules/.bin::/a:/program/../other/node_modules/.bin";
  expect(toolSearchPath({ path, home, programFolder: "/program" }).split(":")).toEqual([
    "/z",
    "/a",
    "/program/../other/node_modules/.bin",
    "/opt/homebrew/bin",
    "/usr/local/bin",
    ...[".local", ".cargo", ".bun"].map((folder) => join(home, folder, "bin")),
    ...["v22.3.0", "v18.20.1", "v9.1.0"].map((name) =>
      join(home, ".nvm/versions/node", name, "bin"),
    ),
  ]);
});

test("on Windows no tool is taken from a folder that anybody can make", () => {
  const options = {
    path: "",
    home: "/home",
    programFolder: "/program",
    platform: "win32",
  } as const;
  expect(toolSearchPath(options)).not.toContain("/usr/local");
});

test.each([
  ["0", 1],
  ["abc", 1],
  ["", 1],
  [undefined, 1],
  ["2.5", 2.5],
])("a price multiplier of %j counts as %d", (text, multiplier) => {
  const env = { ZUNDRA_PRICE_MULTIPLIER: text };
  expect(takeEnvironment("/program", env).priceMultiplier).toBe(multiplier);
});

test("the addresses of doubles count for a program under test alone", () => {
  const blobs = { port: 1, certificate: "PEM" };
  const env = {
    ZUNDRA_TEST_GEMINI_URL: "http://127.0.0.1:1",
    ZUNDRA_TEST_BLOBS: JSON.stringify(blobs),
  };
  expect(takeEnvironment("/program", { ...env }).testAddresses).toEqual({});
  const tested = takeEnvironment("/program", { ...env, ZUNDRA_CERTIFICATION: "1" });
  expect(tested.testAddresses).toMatchObject({ gemini: env.ZUNDRA_TEST_GEMINI_URL, blobs });
});
