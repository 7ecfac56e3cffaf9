import { readFileSync } from "node:fs";
import { defineConfig } from "vitest/config";
import { BaseSequencer } from "vitest/node";
import { scriptText } from "./scripts/vite-configs.mjs";

const screens = process.env.ZUNDRA_TEST_SCREENS?.split(" ") ?? [];

const startsProgram = ({ moduleId }) =>
  /running-program|start-shell/.test(readFileSync(moduleId, "utf8"));

/** On a fresh machine nobody knows yet what takes long; a long test that comes last runs alone. */
class ProgramsFirst extends BaseSequencer {
  async sort(files) {
    const programs = files.filter(startsProgram);
    const others = files.filter((file) => !programs.includes(file));
    // oxlint-disable-next-line unicorn/no-array-sort -- it isn't one of an array
    return [...(await super.sort(programs)), ...(await super.sort(others))];
  }
}

export default defineConfig({
  plugins: [scriptText()],
  test: {
    sequence: { sequencer: ProgramsFirst },
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["{main,pages,services,packages}/**/*.test.{ts,tsx}"],
          // A busy machine is no fault of the code.
          testTimeout: 30_000,
        },
      },
      {
        // Tests of the whole program, in real windows: as many at once as there are screens.
        extends: true,
        test: {
          name: "program",
          include: ["tests/**/*.test.ts"],
          exclude: ["**/*.large.test.ts"],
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
