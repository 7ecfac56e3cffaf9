import { execFile } from "node:child_process";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { mkdir, mkdtemp, rename, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { onTestFinished } from "vitest";
import { codexRuntimeEntrypoint } from "../main/workbench/provisioning/local-agents.ts";
import { unpackPackage } from "../main/workbench/provisioning/package-archive.ts";
import pinned from "../main/workbench/provisioning/pinned-agents.json";

export interface RealCodex {
  /** The package as the npm registry has it. */
  archive: string;
  /** The tool out of it, to be run in a `codexEnvironment`. */
  executable: string;
}

const version = `${pinned.codex.version}-${process.platform}-${process.arch}`;
const cache = join(tmpdir(), `zundra-real-codex-${version}`);
const codex: RealCodex = {
  archive: join(cache, "codex.tgz"),
  executable: join(cache, "package", codexRuntimeEntrypoint() ?? "none"),
};

/** The real Codex tool. The first test that asks fetches it; it then stays for all others. */
export async function realCodex(): Promise<RealCodex> {
  if (!existsSync(cache)) await fetchInto(cache);
  return codex;
}

/** An environment with a home folder of its own, without account or settings, for one test. */
export function codexEnvironment(): Record<string, string | undefined> {
  const home = mkdtempSync(join(tmpdir(), "zundra-codex-home-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  return { PATH: process.env.PATH, HOME: home, USERPROFILE: home };
}

async function fetchInto(folder: string): Promise<void> {
  // Finished under another name first, so that a test run beside this one never finds half of it.
  const work = await mkdtemp(`${folder}-`);
  try {
    const args = ["pack", `@openai/codex@${version}`, "--json", "--pack-destination", work];
    const shell = process.platform === "win32";
    const { stdout } = await promisify(execFile)("npm", args, { shell });
    const [{ filename }] = JSON.parse(stdout) as [{ filename: string }];
    const archive = join(work, "codex.tgz");
    await rename(join(work, filename), archive);
    await mkdir(join(work, "package"));
    const signal = AbortSignal.timeout(120_000);
    await unpackPackage(archive, join(work, "package"), { maximumBytes: 2 ** 30, signal });
    await rename(work, folder).catch((error: unknown) => {
      if (!existsSync(folder)) throw error;
    });
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}
