import "./node-version.mjs";
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { writeAgentManifests } from "./agent-manifests.mjs";
import { buildNativeHelpers } from "./native-helpers.mjs";

const root = join(import.meta.dirname, "..");

/** Names, sizes and times of all files below the folders: it changes when any of them does. */
function stateOf(folders) {
  const rows = [];
  const visit = (folder) => {
    for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.name === "node_modules") continue;
      if (entry.isDirectory()) visit(path);
      else if (!/\.test\.tsx?$/.test(entry.name)) {
        const { size, mtimeMs } = statSync(join(root, path));
        rows.push(`${path} ${size} ${mtimeMs}`);
      }
    }
  };
  folders.forEach(visit);
  rows.push(String(statSync(join(root, "package-lock.json")).mtimeMs));
  return rows.toSorted().join("\n");
}

function read(file) {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}

/**
 * Vite builds for what `NODE_ENV` says. Left alone, that is decided by whatever of Vite runs first,
 * and pages may get React's slow half, made for its developers.
 */
async function forProduction(action) {
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = "production";
  try {
    return await action();
  } finally {
    if (NODE_ENV === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = NODE_ENV;
  }
}

/** Builds what has changed since the last build; what only tests open, for tests alone. */
export const buildChanged = ({ tests = false } = {}) => forProduction(() => buildAll(tests));

async function buildAll(tests) {
  const { build } = await import("vite");
  const { builds, testBuilds } = await import("./vite-configs.mjs");
  mkdirSync(join(root, "dist"), { recursive: true });
  await writeAgentManifests();
  buildNativeHelpers();
  const wanted = { ...builds, ...(tests && testBuilds) };
  for (const [name, { sources, config }] of Object.entries(wanted)) {
    const stamp = join(root, "dist", `.${name}-sources`);
    const state = stateOf(sources);
    if (read(stamp) === state) continue;
    console.log(`Building ${name} …`);
    await build(config());
    writeFileSync(stamp, state);
  }
  if (tests) {
    const { makeEngineDouble } = await import("../tests/doubles/engine/build.mjs");
    // The tests that need it try again, and tell what is wrong.
    await makeEngineDouble().catch(() => undefined);
  }
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const { install } = await import("./install.mjs");
  install();
  await buildChanged({ tests: true });
}
