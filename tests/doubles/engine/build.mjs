/**
 * Puts the engine's double into a folder and prints where it is:
 *
 *     node tests/doubles/engine/build.mjs <folder>
 *
 * It has to be a program of its own: whoever looks at its processes must find `agy`, not Node. Both of its files are
 * made once, and again when something changes of which they are made.
 */
import { execFileSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

const root = fileURLToPath(new URL("../../..", import.meta.url));
const cache = join(root, "dist/engine-double");
const suffix = process.platform === "win32" ? ".exe" : "";

/** Runs the script beside it, whatever its arguments are. */
const loader = `
const { createRequire } = require("node:module");
const { dirname, join } = require("node:path");
createRequire(process.execPath)(join(dirname(process.execPath), "engine.cjs"));
`;

/** Made elsewhere, so that nobody finds half a file. */
async function makeIn(make) {
  const work = join(cache, `making-${process.pid}`);
  mkdirSync(work, { recursive: true });
  try {
    await make(work);
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}

const program = join(cache, `agy-${process.version}${suffix}`);

/** Node itself with the loader inside. */
function makeProgram(work) {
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
}

const engine = join(cache, "engine.cjs");
const sources = join(cache, "sources.json");

function stateOf(file) {
  const { size, mtimeMs } = statSync(file, { throwIfNoEntry: false }) ?? {};
  return `${size} ${mtimeMs}`;
}

function isCurrent() {
  try {
    const known = Object.entries(JSON.parse(readFileSync(sources, "utf8")));
    return existsSync(engine) && known.every(([file, state]) => stateOf(file) === state);
  } catch {
    return false;
  }
}

async function makeEngine(work) {
  const { build } = await import("vite");
  const { output } = await build({
    configFile: false,
    logLevel: "error",
    ssr: { noExternal: true },
    // What can't be bundled is loaded from there.
    define: { repositoryFolder: JSON.stringify(root) },
    build: {
      ssr: join(import.meta.dirname, "program/engine.ts"),
      target: "node20",
      outDir: work,
      emptyOutDir: false,
      rolldownOptions: { output: { format: "cjs", entryFileNames: "engine.cjs" } },
    },
  });
  const files = output.flatMap(({ moduleIds = [] }) => moduleIds).filter((id) => existsSync(id));
  const used = [...files, import.meta.filename, join(root, "package-lock.json")];
  const states = JSON.stringify(Object.fromEntries(used.map((file) => [file, stateOf(file)])));
  writeFileSync(join(work, "sources.json"), states);
  renameSync(join(work, "engine.cjs"), engine);
  renameSync(join(work, "sources.json"), sources);
}

export async function makeEngineDouble() {
  if (!existsSync(program)) await makeIn(makeProgram);
  if (!isCurrent()) await makeIn(makeEngine);
}

function place(file, target) {
  rmSync(target, { force: true });
  try {
    linkSync(file, target);
  } catch {
    // Another disk.
    copyFileSync(file, target);
  }
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  await makeEngineDouble();
  const folder = resolve(process.argv[2] ?? join(cache, "by-hand"));
  mkdirSync(folder, { recursive: true });
  place(engine, join(folder, "engine.cjs"));
  const executable = join(folder, `agy${suffix}`);
  place(program, executable);
  process.stdout.write(`${executable}\n`);
}
