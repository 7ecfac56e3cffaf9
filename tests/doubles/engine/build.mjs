/**
 * Makes the engine's double and prints where it is:
 *
 *     node tests/doubles/engine/build.mjs <folder>
 *
 * It has to be a program of its own: whoever looks at its processes must find `agy`, not Node.
 */
import { execFileSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";

const root = fileURLToPath(new URL("../../..", import.meta.url));
const cache = join(root, "dist/engine-double");
const suffix = process.platform === "win32" ? ".exe" : "";

/** Runs the script beside it, whatever its arguments are. */
const loader = `
const { createRequire } = require("node:module");
const { dirname, join } = require("node:path");
createRequire(process.execPath)(join(dirname(process.execPath), "engine.cjs"));
`;

/** Node itself with the loader inside. It takes seconds, so it is kept. */
function makeProgram() {
  const program = join(cache, `agy-${process.version}${suffix}`);
  if (existsSync(program)) return program;
  const work = join(cache, `making-${process.pid}`);
  mkdirSync(work, { recursive: true });
  const [script, blob, config, made] = ["loader.cjs", "loader.blob", "sea.json", "agy"].map(
    (name) => join(work, name),
  );
  writeFileSync(script, loader);
  writeFileSync(
    config,
    JSON.stringify({ main: script, output: blob, disableExperimentalSEAWarning: true }),
  );
  execFileSync(process.execPath, ["--experimental-sea-config", config], { stdio: "ignore" });
  copyFileSync(process.execPath, made);
  const inject = join(root, "node_modules/postject/dist/cli.js");
  const fuse = "NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2";
  const flags = ["NODE_SEA_BLOB", blob, "--sentinel-fuse", fuse];
  execFileSync(process.execPath, [inject, made, ...flags], { stdio: "ignore" });
  renameSync(made, program);
  rmSync(work, { recursive: true });
  return program;
}

function place(program, folder) {
  const target = join(folder, `agy${suffix}`);
  rmSync(target, { force: true });
  try {
    linkSync(program, target);
  } catch {
    // Another disk.
    copyFileSync(program, target);
  }
  return target;
}

const folder = resolve(process.argv[2] ?? join(cache, "by-hand"));
mkdirSync(folder, { recursive: true });
await build({
  configFile: false,
  logLevel: "error",
  ssr: { noExternal: true },
  // What can't be bundled is loaded from there.
  define: { repositoryFolder: JSON.stringify(root) },
  build: {
    ssr: join(import.meta.dirname, "program/engine.ts"),
    target: "node20",
    outDir: folder,
    emptyOutDir: false,
    rolldownOptions: { output: { format: "cjs", entryFileNames: "engine.cjs" } },
  },
});
process.stdout.write(`${place(makeProgram(), folder)}\n`);
