import { createHash } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import react from "@vitejs/plugin-react";
import { build } from "vite";

export const root = fileURLToPath(new URL("..", import.meta.url));
const from = (...parts) => join(root, ...parts);

/** Small programs that the main process starts, each built into one file of `dist/helpers`. */
const helpers = {
  "tool-bridge": from("main/workbench/tools/service/tool-bridge.ts"),
  "project-preview-vite": from("main/workbench/projects/previews/vite-child.ts"),
  watchdog: from("main/outside-apps/watchdog.ts"),
};

/** A module with all that it imports as the text of one classic script. */
async function classicScript(entry, plugin) {
  const result = await build({
    configFile: false,
    logLevel: "error",
    plugins: [scriptText()],
    build: {
      write: false,
      target: "chrome130",
      lib: { entry, formats: ["iife"], name: "script", fileName: "script" },
      // A script can't import these; in Node it can ask for them.
      rolldownOptions: {
        external: /^node:/,
        output: { globals: (id) => `process.getBuiltinModule("${id}")` },
      },
    },
  });
  const { output } = Array.isArray(result) ? result[0] : result;
  for (const part of output) {
    for (const file of Object.keys(part.modules ?? {})) plugin?.addWatchFile(file);
  }
  return output[0].code;
}

/**
 * `import code from "./in-page/x.ts?script"` gives the module, with all it imports, as the text of
 * one classic script: what the main process puts into a page before the page's own scripts run.
 */
export function scriptText() {
  const suffix = "?script";
  return {
    name: "script-text",
    enforce: "pre",
    async resolveId(source, importer) {
      if (!source.endsWith(suffix)) return null;
      const file = await this.resolve(source.slice(0, -suffix.length), importer);
      return file && file.id + suffix;
    },
    async load(id) {
      if (!id.endsWith(suffix)) return null;
      const code = await classicScript(id.slice(0, -suffix.length), this);
      return { code: `export default ${JSON.stringify(code)};`, moduleSideEffects: false };
    },
  };
}

/** The main process reads a language's texts when it is chosen. */
const catalogFiles = {
  name: "catalog-files",
  generateBundle() {
    const folder = from("packages/localization/src/locales");
    for (const name of readdirSync(folder)) {
      const file = join(folder, name);
      this.addWatchFile(file);
      this.emitFile({ type: "asset", fileName: `locales/${name}`, source: readFileSync(file) });
    }
  },
};

/** What the main process needs at its start: one large file is there much sooner than hundreds of small ones. */
const neededAtStart = [
  "@xterm/headless",
  "entities",
  "fzstd",
  "htmlparser2",
  "jose",
  "re2js",
  "smol-toml",
  "ws",
  "yaml",
  "zod",
];

/** What runs in Node. */
function nodeConfig({ input, outDir, output, plugins = [] }) {
  return {
    configFile: false,
    root,
    logLevel: "warn",
    plugins: [scriptText(), ...plugins],
    ssr: { noExternal: [/^@zundra\//, ...neededAtStart] },
    build: {
      ssr: true,
      target: "node20",
      outDir: from("dist", outDir),
      emptyOutDir: true,
      sourcemap: true,
      minify: false,
      rolldownOptions: {
        input,
        // A busy machine is no fault of ours.
        checks: { bundlerTimings: false },
        output,
      },
    },
  };
}

export const helpersConfig = () =>
  nodeConfig({
    input: helpers,
    outDir: "helpers",
    output: { entryFileNames: "[name].mjs", chunkFileNames: "chunks/[name]-[hash].mjs" },
  });

/**
 * Compiling the main process takes longer than running its start, so the build does it. Node 20 can take
 * that only for scripts, not for modules: `NAME.mjs` loads the script of that entry.
 */
const compiledScripts = {
  name: "compiled-scripts",
  generateBundle(_options, bundle) {
    for (const fileName of ["built-scripts.mjs", "program-flags.mjs"]) {
      const source = readFileSync(from("scripts", fileName));
      this.emitFile({ type: "asset", fileName, source });
    }
    for (const { isEntry, name, fileName } of Object.values(bundle)) {
      if (!isEntry) continue;
      const file = `import.meta.dirname + ${JSON.stringify(`/${fileName}`)}`;
      const source = `import { load } from "./built-scripts.mjs";\nload(${file});\n`;
      this.emitFile({ type: "asset", fileName: `${name}.mjs`, source });
    }
  },
  async writeBundle({ dir }, bundle) {
    // It changes the engine's flags, which is nothing for those who only read the configurations.
    const { keepCompiled } = await import("./built-scripts.mjs");
    for (const { type, fileName } of Object.values(bundle)) {
      if (type === "chunk") keepCompiled(join(dir, fileName));
    }
  },
};

const programConfig = (input, outDir) =>
  nodeConfig({
    input,
    outDir,
    output: {
      format: "cjs",
      entryFileNames: "chunks/[name]-[hash].cjs",
      chunkFileNames: "chunks/[name]-[hash].cjs",
    },
    plugins: [catalogFiles, compiledScripts],
  });

export const mainConfig = () => programConfig({ main: from("main/main.ts") }, "main");

/** A page's own scripts set its theme and language: nothing is painted before they have run. */
const paintAfterScript = {
  name: "paint-after-script",
  transformIndexHtml: {
    order: "post",
    handler: (html) => html.replaceAll('<script type="module"', '$& blocking="render"'),
  },
};

/** Scripts that pages run beside themselves: `pages/sandboxes/NAME.ts` becomes `assets/NAME.js`. */
const backgroundScripts = ["office-preview-worker", "voice-input-worklet"];

/**
 * Pages for what must not touch the program: `pages/sandboxes/NAME/NAME.html` becomes one file,
 * `assets/NAME.html`. Its scripts, ours or a package's, stand in it, and where its policy says
 * `{scripts}`, only they may run. With `type="text/plain"` and an id they are texts for our script.
 */
function sandboxPages() {
  const folder = from("pages/sandboxes");
  const names = readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name);

  const scriptOf = async (name, source, plugin) => {
    const isOurs = source.startsWith("./");
    const code = isOurs
      ? await classicScript(join(folder, name, source), plugin)
      : readFileSync(from("node_modules", source), "utf8");
    // In a page these would end the script, or hide its end.
    return code.replace(/<(?=\/script|!--)/gi, "\\x3c");
  };

  const pageOf = async (name, plugin) => {
    const file = join(folder, name, `${name}.html`);
    plugin?.addWatchFile(file);
    const script = /<script( type="text\/plain" id="\w+")? src="(.+?)"><\/script>/;
    const pieces = readFileSync(file, "utf8").split(script);
    const digests = [];
    for (let index = 1; index < pieces.length; index += 3) {
      const [marks = "", source] = pieces.slice(index, index + 2);
      const code = await scriptOf(name, source, plugin);
      digests.push(`'sha256-${createHash("sha256").update(code).digest("base64")}'`);
      pieces.splice(index, 2, `<script${marks}>`, `${code}</script>`);
    }
    pieces[0] = pieces[0].replace("{scripts}", digests.join(" "));
    return pieces.join("");
  };

  return {
    name: "sandbox-pages",
    async generateBundle() {
      for (const name of names) {
        const source = await pageOf(name, this);
        this.emitFile({ type: "asset", fileName: `assets/${name}.html`, source });
      }
      for (const name of backgroundScripts) {
        const source = await classicScript(join(folder, `${name}.ts`), this);
        this.emitFile({ type: "asset", fileName: `assets/${name}.js`, source });
      }
    },
    configureServer(server) {
      for (const name of names) {
        server.middlewares.use(`/assets/${name}.html`, async (_request, response) => {
          response.setHeader("Content-Type", "text/html");
          response.end(await pageOf(name));
        });
      }
    },
  };
}

/** Assistants' faces are chosen by name: `assets/assistants/NAME.webp`. The drawings beside them stay here. */
const portraits = {
  name: "portraits",
  generateBundle() {
    const folder = from("pages/workspace/assets/assistants");
    for (const name of readdirSync(folder).filter((file) => file.endsWith(".webp"))) {
      const source = readFileSync(join(folder, name));
      this.emitFile({ type: "asset", fileName: `assets/assistants/${name}`, source });
    }
  },
};

/** Large parts that change seldom, each in a file of its own: a page gets them side by side. */
const sharedParts = [
  { name: "react", test: /\/node_modules\/(?:react|react-dom|scheduler)\// },
  { name: "english", test: /\/localization\/src\/english\// },
];

/** The pages of one folder: each of its HTML files is one. */
function pagesConfig(folder, outDir) {
  const pages = readdirSync(from("pages", folder)).filter((name) => name.endsWith(".html"));
  return {
    configFile: false,
    root: from("pages", folder),
    base: "./",
    logLevel: "warn",
    plugins: [
      react(),
      scriptText(),
      paintAfterScript,
      folder !== "sign-in" && [sandboxPages(), portraits],
    ],
    build: {
      target: "chrome130",
      outDir: from("dist", outDir),
      emptyOutDir: true,
      sourcemap: true,
      // In kilobytes. Pages come from the disk, not over a network.
      chunkSizeWarningLimit: 1000,
      rolldownOptions: {
        input: pages.map((name) => from("pages", folder, name)),
        output: { codeSplitting: { groups: sharedParts } },
      },
    },
  };
}

/** Serves the workspace's pages while they are worked on, where the program looks for them. */
export function pageServerConfig() {
  const config = pagesConfig("workspace", "renderer-dist");
  return {
    ...config,
    plugins: [react(), scriptText(), sandboxPages()],
    server: { host: "127.0.0.1", port: 4185, strictPort: true },
  };
}

/** Every build of the program by name: the folders that it is made from, and how. */
export const builds = {
  main: { sources: ["main", "packages", "services", "scripts"], config: mainConfig },
  helpers: { sources: ["main", "packages", "scripts"], config: helpersConfig },
  pages: {
    sources: ["pages", "packages", "scripts"],
    config: () => pagesConfig("workspace", "renderer-dist"),
  },
  "sign-in": {
    sources: ["pages", "packages", "scripts"],
    config: () => pagesConfig("sign-in", "auth-dist"),
  },
};

/** What the program doesn't need: for developers and tests. */
export const testBuilds = {
  /** Every part of the pages' kit in all its states. */
  gallery: {
    sources: ["pages", "packages", "scripts"],
    config: () => pagesConfig("gallery", "gallery"),
  },
  /** The program as `npm start` has it, with a line to the test that forked it. */
  program: {
    sources: ["main", "packages", "services", "scripts", "tests/program"],
    config: () =>
      programConfig({ program: from("tests/program/program-under-test.ts") }, "program-under-test"),
  },
};

/** Our parts beside those of others, for `npm run bench`. */
export const benchPagesConfig = () => pagesConfig("bench", "bench");
