import { join } from "node:path";

const files = {
  oxlint: "oxlint/bin/oxlint",
  prettier: "prettier/bin/prettier.cjs",
  tsc: "typescript/bin/tsc",
  vitest: "vitest/vitest.mjs",
};

/** A development tool, for Node to run: on Windows its command is a script for another program. */
export const toolFile = (name) => join(import.meta.dirname, "../node_modules", files[name]);
