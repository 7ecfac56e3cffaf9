import { defineConfig } from "vitest/config";
import { scriptText } from "./scripts/vite-configs.mjs";

const screens = process.env.ZUNDRA_TEST_SCREENS?.split(" ") ?? [];

export default defineConfig({
  plugins: [scriptText()],
  test: {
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
