import { readdirSync } from "node:fs";

/**
 * What the files of each folder may not import: the borders of the house, proved at every test run.
 * Where two rows match a file, the later one holds.
 */
const borders = {
  "packages/protocol/src/**": ["node", "outside"],
  "packages/localization/src/**": ["node", "outside"],
  "packages/gateway/src/**": ["outside", "@zundra/shell"],
  "packages/gateway/src/{schedule-input,office-preview}/**": ["node", "outside", "@zundra/shell"],
  "packages/system/src/**": ["outside", "@zundra/*"],
  "packages/shell/src/**": ["outside", "@zundra/*"],
  "packages/shell/src/in-page/**": ["node", "outside", "@zundra/*"],
  "pages/**": ["node", "main", "@zundra/shell"],
  "main/**": ["pages"],
  "main/browser/in-page/**": ["node", "outside", "pages", "@zundra/*"],
  "services/**": ["pages", "main", "@zundra/shell"],
};

/**
 * The rooms of the two largest houses, floor by floor from the top down: a room imports only from its own
 * floor and those below it. Files that stand beside the rooms and on no floor belong to the top.
 */
const houses = {
  "pages/workspace": {
    floors: [
      ["frame"],
      ["settings"],
      ["assistants"],
      ["sidebar"],
      ["chat"],
      ["canvas"],
      ["menus", "schedules", "updates"],
      ["content"],
      ["kit"],
      ["store"],
      ["facts"],
      ["assets"],
    ],
    advice:
      "What both need belongs below: plain functions into facts/, what the page knows into store/, controls into kit/, how texts and pictures are drawn into content/.",
  },
  "main/workbench": {
    floors: [
      ["families"],
      ["agents", "automation", "chats", "checkpoints", "files", "google"].concat([
        "projects",
        "subscription",
        "tools",
        "turns",
        "updates",
      ]),
      ["claude", "codex", "engine", "extensions"],
      ["contracts"],
      ["accounts", "git", "permissions", "provisioning", "usage"],
      // Types that many take, until each has a room of its own.
      ["uuid.ts", "agent-environment.ts", "inference-gate.ts", "workbench-options.ts"],
    ],
    advice:
      "What both need belongs below: what an agent's runtime fulfils or is given into contracts/, anything else to its subject.",
  },
};

const groups = {
  node: {
    group: ["node:*", "fs", "path", "os", "child_process", "crypto", "@zundra/system/**"],
    message: "This code runs without Node.",
  },
  main: { group: ["**/main/**"], message: "Pages reach the main process through `zundra` alone." },
  pages: { group: ["**/pages/**"], message: "Only pages import pages." },
  outside: {
    group: ["**/main/**", "**/pages/**", "**/services/**"],
    message: "Packages know nothing of the program around them.",
  },
  "@zundra/shell": {
    group: ["@zundra/shell/**"],
    message: "Only the main process drives the shell.",
  },
  "@zundra/*": {
    group: ["@zundra/**"],
    message: "This package knows nothing of the program around it.",
  },
};

const bordersOf = (files) => borders[files].map((name) => groups[name]);

const row = (files, patterns, excludeFiles = []) => ({
  files,
  excludeFiles,
  rules: { "no-restricted-imports": ["error", { patterns }] },
});

/** The greatest depth of folders in a room. */
const deepest = 5;

/** A later row replaces an earlier one whole, so each repeats the borders of its house. */
function rowsOfHouse([house, { floors, advice }]) {
  const rooms = floors.flat();
  const entries = readdirSync(house, { withFileTypes: true });
  const others = entries.filter(({ name }) => !rooms.includes(name));
  const homeless = others.find((entry) => entry.isDirectory());
  if (homeless) throw new Error(`Give ${house}/${homeless.name} a floor in oxlint.config.mjs.`);

  const borders = bordersOf(`${house.split("/")[0]}/**`);
  return floors.slice(1).flatMap((floor, index) => {
    const above = [...others.map(({ name }) => name), ...floors.slice(0, index + 1).flat()].map(
      (name) => name.replace(/\.tsx?$/, ""),
    );
    const message = `That stands on a floor above. ${advice}`;
    // Folders inside a room can have the name of another room, so the way up is counted.
    return Array.from({ length: deepest }, (_, depth) =>
      row(
        floor.map((room) => `${house}/${room}/${"*/".repeat(depth)}*`),
        [
          ...borders,
          { regex: `^(\\.\\./){${depth + 1}}(${above.join("|")})(\\.tsx?$|/|$)`, message },
        ],
        ["**/*.test.{ts,tsx}"],
      ),
    );
  });
}

export default {
  plugins: ["typescript", "unicorn", "oxc", "import", "react", "jsx-a11y", "promise", "vitest"],
  categories: { correctness: "error", suspicious: "error" },
  rules: {
    "typescript/no-explicit-any": "error",
    "typescript/no-floating-promises": "error",
    "typescript/no-misused-promises": "error",
    "typescript/switch-exhaustiveness-check": "off",
    "typescript/consistent-type-imports": "error",
    "typescript/no-unsafe-type-assertion": "off",
    "react/react-in-jsx-scope": "off",
    "import/no-cycle": "error",
    "import/no-unassigned-import": "off",
    // It can't follow `?script` imports; the type checker does what this rule is for.
    "import/default": "off",
    "no-shadow": "off",
    "no-underscore-dangle": "off",
    "no-await-in-loop": "off",
    "vitest/no-standalone-expect": [
      "error",
      { additionalTestBlockFunctions: ["overBoth", "test", "test.for"] },
    ],
    eqeqeq: ["error", "smart"],
    "prefer-const": "error",
  },
  ignorePatterns: ["dist/**", "node_modules/**"],
  overrides: [
    ...Object.keys(borders).map((files) => row([files], bordersOf(files))),
    ...Object.entries(houses).flatMap(rowsOfHouse),
  ],
};
