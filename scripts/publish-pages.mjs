import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, relative, sep } from "node:path";
import { pathToFileURL } from "node:url";
import { parseArgs } from "node:util";
import { runnerImport } from "vite";
import { root } from "./vite-configs.mjs";

const usage = `Puts the built pages where the release host serves them, signed and with their block maps.

  node scripts/publish-pages.mjs --version 1.2.3 --key key.pem --origin https://releases.example.org --out folder

  --folder <pages>     other pages than the built ones
  --rollout <percent>  of the computers that take them; 100
  --channel <name>     "stable"
`;

/** Everything that pages load; what only developers read stays at home. */
function filesIn(folder) {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  const paths = entries
    .filter((entry) => entry.isFile() && !entry.name.endsWith(".map"))
    .map((entry) => join(entry.parentPath, entry.name));
  return new Map(
    paths.map((path) => [relative(folder, path).replaceAll(sep, "/"), readFileSync(path)]),
  );
}

/**
 * Writes a release below `out`, by the paths that it has on the host. An archive never changes under its name.
 * `key` is the text of a PEM file.
 */
export async function publishPages({
  folder = join(root, "dist/renderer-dist"),
  out,
  version,
  key,
  origin,
  rollout = 100,
  channel = "stable",
}) {
  const { module } = await runnerImport(
    join(root, "main/workbench/updates/page-bundles/release.ts"),
    {
      configFile: false,
      root,
      logLevel: "error",
    },
  );
  const files = module.makeRelease(filesIn(folder), { version, channel, origin, rollout, key });
  for (const [path, bytes] of files) {
    const file = join(out, ...path.split("/"));
    if (file.endsWith(".tar.gz") && existsSync(file) && !readFileSync(file).equals(bytes)) {
      throw new Error(`Version ${version} has been published with other pages.`);
    }
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(`${file}.new`, bytes);
    renameSync(`${file}.new`, file);
  }
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const text = { type: "string" };
  const names = ["version", "key", "origin", "out", "folder", "rollout", "channel"];
  const { values } = parseArgs({ options: Object.fromEntries(names.map((name) => [name, text])) });
  const { key, rollout, ...others } = values;
  if (!key || !others.version || !others.origin || !others.out) {
    console.error(usage);
    process.exit(1);
  }
  await publishPages({
    ...others,
    key: readFileSync(key, "utf8"),
    ...(rollout && { rollout: Number(rollout) }),
  });
}
