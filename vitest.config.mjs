import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { defineConfig } from "vitest/config";
import { BaseSequencer } from "vitest/node";
import { scriptText } from "./scripts/vite-configs.mjs";

const screens = process.env.ZUNDRA_TEST_SCREENS?.split(" ") ?? [];

/** The mock of a module takes hold only where nobody has loaded that module before. */
const mocksModules = /^vi\.mock\(/m;

const comesFirst = ({ moduleId }) => {
  const text = readFileSync(moduleId, "utf8");
  return (
    /running-program|start-shell|(?:agent|engine)-workbench/.test(text) || mocksModules.test(text)
  );
};

/**
 * On a fresh machine nobody knows yet what takes long; a long test that comes last runs alone. After a file with mocks
 * everything is loaded anew, so those come early, too.
 */
class LongOnesFirst extends BaseSequencer {
  async sort(files) {
    const first = files.filter(comesFirst);
    const others = files.filter((file) => !first.includes(file));
    // oxlint-disable-next-line unicorn/no-array-sort -- it isn't one of an array
    return [...(await super.sort(first)), ...(await super.sort(others))];
  }
}

const withMocks = ["main", "pages", "services", "packages"].flatMap((folder) =>
  readdirSync(folder, { recursive: true })
    .filter((name) => /\.test\.tsx?$/.test(name) && !name.includes("node_modules"))
    .map((name) => join(folder, name))
    .filter((file) => mocksModules.test(readFileSync(file, "utf8"))),
);

/** Only X has the tool with which these press keys and move the mouse. */
const needsX = readdirSync("tests", { recursive: true })
  .filter((name) => name.endsWith(".test.ts"))
  .map((name) => join("tests", name))
  .filter((file) => /xdotool|\/person\.ts/.test(readFileSync(file, "utf8")));

/** A busy machine is no fault of the code. */
const testTimeout = 30_000;

export default defineConfig({
  plugins: [scriptText()],
  test: {
    sequence: { sequencer: LongOnesFirst },
    projects: [
      {
        // Loading the modules anew for each file would take longer than all tests.
        extends: true,
        test: {
          name: "unit",
          include: ["{main,pages,services,packages}/**/*.test.{ts,tsx}"],
          exclude: ["**/node_modules/**", ...withMocks],
          isolate: false,
          setupFiles: ["tests/shared-process.ts"],
          testTimeout,
        },
      },
      {
        extends: true,
        test: { name: "unit-mocks", include: withMocks, testTimeout },
      },
      {
        // Tests of the whole program, in real windows: as many at once as there are screens.
        extends: true,
        test: {
          name: "program",
          include: ["tests/**/*.test.ts"],
          exclude: ["**/*.large.test.ts", ...(process.platform === "linux" ? [] : needsX)],
          setupFiles: ["tests/own-screen.ts"],
          fileParallelism: screens.length > 1,
          maxWorkers: Math.max(1, screens.length),
          testTimeout: 120_000,
          expect: { poll: { timeout: 20_000 } },
          hookTimeout: 120_000,
        },
      },
      {
        // Each fetches hundreds of megabytes that no other test needs, so they run only when asked for.
        extends: true,
        test: { name: "large", include: ["tests/**/*.large.test.ts"], testTimeout: 600_000 },
      },
    ],
  },
});
