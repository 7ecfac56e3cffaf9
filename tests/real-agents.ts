import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, rename } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import type { IncludedAgent } from "../main/workbench/provisioning/bundled-runtimes.ts";
import { pinnedPackage } from "../main/workbench/provisioning/npm-registry.ts";
import { unpackPackage } from "../main/workbench/provisioning/package-archive.ts";
import { inStagingFolder, publishFolder } from "../main/workbench/provisioning/staging.ts";

export interface RealAgent {
  /** The package as the npm registry has it. */
  archive: string;
  /** The tool out of it, to be run in a home folder of its own. */
  executable: string;
}

/** Half a gigabyte each that should outlast a restart, and that nobody else may exchange. */
export const agentCaches = join(
  process.env.XDG_CACHE_HOME || join(homedir(), ".cache"),
  "zundra-tests",
);

/**
 * The real tool of an agent, in the version that the program pins. The first test that asks fetches it;
 * it then stays for all others.
 */
export async function realAgent(agent: IncludedAgent): Promise<RealAgent> {
  const { packageName, packageVersion, entrypoint = "none" } = pinnedPackage(agent);
  const cache = join(agentCaches, `${packageName.split("/")[1]}-${packageVersion}`);
  if (!existsSync(cache)) await fetchAgent(agent, `${packageName}@${packageVersion}`, cache);
  return {
    archive: join(cache, `${agent}.tgz`),
    executable: join(cache, "package", entrypoint),
  };
}

async function fetchAgent(agent: IncludedAgent, source: string, cache: string): Promise<void> {
  await inStagingFolder(dirname(cache), agent, async (staging) => {
    const args = ["pack", source, "--json", "--pack-destination", staging];
    const shell = process.platform === "win32";
    const { stdout } = await promisify(execFile)("npm", args, { shell });
    const [{ filename }] = JSON.parse(stdout) as [{ filename: string }];
    const folder = join(staging, agent);
    const archive = join(folder, `${agent}.tgz`);
    await mkdir(join(folder, "package"), { recursive: true });
    await rename(join(staging, filename), archive);
    const signal = AbortSignal.timeout(120_000);
    await unpackPackage(archive, join(folder, "package"), { maximumBytes: 2 ** 30, signal });
    await publishFolder(folder, cache).catch((error: unknown) => {
      // A test run beside this one may have been quicker.
      if (!existsSync(cache)) throw error;
    });
  });
}
