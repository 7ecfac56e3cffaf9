import { execFile } from "node:child_process";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { mkdir, rename } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { onTestFinished } from "vitest";
import { codexRuntimeEntrypoint } from "../main/workbench/provisioning/local-agents.ts";
import { unpackPackage } from "../main/workbench/provisioning/package-archive.ts";
import pinned from "../main/workbench/provisioning/pinned-agents.json";
import { inStagingFolder, publishFolder } from "../main/workbench/provisioning/staging.ts";

export interface RealCodex {
  /** The package as the npm registry has it. */
  archive: string;
  /** The tool out of it, to be run in a `codexEnvironment`. */
  executable: string;
}

const version = `${pinned.codex.version}-${process.platform}-${process.arch}`;
/** Half a gigabyte that should outlast a restart, and that nobody else may exchange. */
const cache = join(
  process.env.XDG_CACHE_HOME || join(homedir(), ".cache"),
  `zundra-tests/codex-${version}`,
);
const codex: RealCodex = {
  archive: join(cache, "codex.tgz"),
  executable: join(cache, "package", codexRuntimeEntrypoint() ?? "none"),
};

/** The real Codex tool. The first test that asks fetches it; it then stays for all others. */
export async function realCodex(): Promise<RealCodex> {
  if (!existsSync(cache)) await fetchCodex();
  return codex;
}

/** An environment with a home folder of its own, without account or settings, for one test. */
export function codexEnvironment(): Record<string, string | undefined> {
  const home = mkdtempSync(join(tmpdir(), "zundra-codex-home-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  return { PATH: process.env.PATH, HOME: home, USERPROFILE: home };
}

async function fetchCodex(): Promise<void> {
  await inStagingFolder(dirname(cache), "codex", async (staging) => {
    const args = ["pack", `@openai/codex@${version}`, "--json", "--pack-destination", staging];
    const shell = process.platform === "win32";
    const { stdout } = await promisify(execFile)("npm", args, { shell });
    const [{ filename }] = JSON.parse(stdout) as [{ filename: string }];
    const folder = join(staging, "codex");
    const archive = join(folder, "codex.tgz");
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
