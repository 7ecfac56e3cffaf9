import { execFile } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";

const root = join(import.meta.dirname, "..");
const sources = join(root, "main/workbench/provisioning");
const { platform, arch } = process;

/** Nobody should wait longer for the program because of a network that swallows every question. */
const patienceMs = 5000;
/** There npm alone takes seconds to start, and a virus scanner looks at all that it reads. */
const npmPatienceMs = platform === "win32" ? 20_000 : patienceMs;

const manifestPath = (agent) => join(root, "resources/runtime-install", `${agent}.json`);

function readJson(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch {
    return undefined;
  }
}

/** Where the registry keeps a package, its digest, and how long the download is. */
async function askRegistry(host, { packageName, packageVersion }) {
  const question = ["view", `${packageName}@${packageVersion}`, "dist", "--json"];
  const manner = [`--registry=https://${host}`, "--fetch-retries=0"];
  const options = { shell: platform === "win32", timeout: npmPatienceMs };
  const { stdout } = await promisify(execFile)("npm", [...question, ...manner], options);
  const { tarball, integrity } = JSON.parse(stdout);
  return { url: tarball, integrity, downloadBytes: await lengthOf(tarball) };
}

/** Unknown where only a proxy leads to the registry: the archive then comes in one piece. */
async function lengthOf(url) {
  const signal = AbortSignal.timeout(patienceMs);
  const response = await fetch(url, { method: "HEAD", signal }).catch(() => undefined);
  return Number(response?.ok && response.headers.get("content-length")) || undefined;
}

/**
 * Writes down what the program may fetch when a user wants an agent that isn't installed: the pinned
 * versions, with the addresses and digests that the npm registry has for them. What an earlier build
 * has written down isn't asked for again.
 */
export async function writeAgentManifests() {
  const missing = Object.entries(readJson(join(sources, "pinned-agents.json")))
    .filter(([agent, { version }]) => {
      const written = readJson(manifestPath(agent));
      return written?.version !== version || written.platform !== platform || written.arch !== arch;
    })
    .map(([agent]) => agent);
  if (missing.length === 0) return;

  const { runnerImport } = await import("vite");
  const config = { configFile: false, root, logLevel: "error" };
  const { module } = await runnerImport(join(sources, "npm-registry.ts"), config);
  const answers = await Promise.allSettled(
    missing.map((agent) => askRegistry(module.registryHost, module.pinnedPackage(agent))),
  );
  answers.forEach(({ value }, at) => {
    if (!value) return;
    const manifest = { format: 1, ...module.pinnedPackage(missing[at]), ...value };
    writeFileSync(manifestPath(missing[at]), `${JSON.stringify(manifest, null, 2)}\n`);
  });
  if (answers.some(({ status }) => status === "rejected")) {
    console.warn(
      "The npm registry gives no answer, so Zundra can't fetch missing agents by itself; the next start asks again.",
    );
  }
}
