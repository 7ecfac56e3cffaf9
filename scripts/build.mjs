import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { writeAgentManifests } from "./agent-manifests.mjs";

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

/** Builds what has changed since the last build; what only tests open, for tests alone. */
export async function buildChanged({ tests = false } = {}) {
  const { build } = await import("vite");
  const { builds, testBuilds } = await import("./vite-configs.mjs");
  mkdirSync(join(root, "dist"), { recursive: true });
  await writeAgentManifests();
  const wanted = { ...builds, ...(tests && testBuilds) };
  for (const [name, { sources, config }] of Object.entries(wanted)) {
    const stamp = join(root, "dist", `.${name}-sources`);
    const state = stateOf(sources);
    if (read(stamp) === state) continue;
    await build(config());
    writeFileSync(stamp, state);
  }
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const { install } = await import("./install.mjs");
  install();
  await buildChanged({ tests: true });
}
