import { defineConfig } from "vitest/config";
import { scriptText } from "./scripts/vite-configs.mjs";

export default defineConfig({
  plugins: [scriptText()],
  test: {
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["{main,pages,services,packages}/**/*.test.{ts,tsx}"],
        },
      },
      {
        // Tests of the whole program, in real windows: one after the other, on one screen.
        extends: true,
        test: {
          name: "program",
          include: ["tests/**/*.test.ts"],
          fileParallelism: false,
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
