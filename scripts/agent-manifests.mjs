import { execFile } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";

const root = new URL("..", import.meta.url).pathname;
const sources = join(root, "main/workbench/provisioning");
const { platform, arch } = process;

/** Each agent's npm package for this system, and the executable in it. */
const packages = {
  codex: async (version) => {
    const { runnerImport } = await import("vite");
    const config = { configFile: false, root, logLevel: "error" };
    const { module } = await runnerImport(join(sources, "local-agents.ts"), config);
    return {
      packageName: "@openai/codex",
      packageVersion: `${version}-${platform}-${arch}`,
      entrypoint: module.codexRuntimeEntrypoint(),
    };
  },
  claude: async (version) => ({
    packageName: `@anthropic-ai/claude-code-${platform}-${arch}`,
    packageVersion: version,
    entrypoint: platform === "win32" ? "claude.exe" : "claude",
  }),
};

function readJson(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch {
    return undefined;
  }
}

/** Where the registry keeps a package, and its digest. */
async function askRegistry(packageName, packageVersion) {
  const question = ["view", `${packageName}@${packageVersion}`, "dist", "--json"];
  const impatient = ["--fetch-retries=0", "--fetch-timeout=15000"];
  const options = { shell: platform === "win32", timeout: 30_000 };
  const { stdout } = await promisify(execFile)("npm", [...question, ...impatient], options);
  return JSON.parse(stdout);
}

async function writeManifest(agent, { version, downloadBytes }) {
  const path = join(root, "resources/runtime-install", `${agent}.json`);
  const existing = readJson(path);
  if (existing?.version === version && existing.platform === platform && existing.arch === arch) {
    return;
  }
  try {
    const pinned = await packages[agent](version);
    const { tarball, integrity } = await askRegistry(pinned.packageName, pinned.packageVersion);
    const manifest = {
      format: 1,
      version,
      ...pinned,
      platform,
      arch,
      url: tarball,
      integrity,
      downloadBytes: downloadBytes[`${platform}-${arch}`],
    };
    writeFileSync(path, `${JSON.stringify(manifest, null, 2)}\n`);
  } catch {
    rmSync(path, { force: true });
    console.warn(
      `The npm registry has no answer about ${agent} ${version}, so Zundra starts without being able to fetch it.`,
    );
  }
}

/**
 * Writes down what the program may fetch when a user wants an agent that isn't installed: the pinned
 * versions, with the addresses and digests that the npm registry has for them.
 */
export async function writeAgentManifests() {
  const pinned = readJson(join(sources, "pinned-agents.json"));
  await Promise.all(Object.entries(pinned).map(([agent, pin]) => writeManifest(agent, pin)));
}
