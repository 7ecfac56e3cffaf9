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
  overrides: Object.entries(borders).map(([files, names]) => ({
    files: [files],
    rules: {
      "no-restricted-imports": ["error", { patterns: names.map((name) => groups[name]) }],
    },
  })),
};
