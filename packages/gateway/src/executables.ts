import { accessSync, constants, mkdtempSync, realpathSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, isAbsolute, join } from "node:path";
import { run } from "@zundra/system/run";

/** Tells whether a program is still the very file that was checked. */
export function fileIdentity(path: string): string {
  const realPath = realpathSync(path);
  const { dev, ino, size, mtimeMs } = statSync(realPath);
  return [realPath, dev, ino, size, mtimeMs].join(":");
}

/** Whether a program that was checked is still that very file. Whatever else lies there is another program. */
export function isSameProgram(path: string, identity: string): boolean {
  try {
    return fileIdentity(path) === identity;
  } catch {
    return false;
  }
}

/** Where the Codex desktop app keeps its own copy of the tool. There is no such app on Linux. */
export const CODEX_APP_BINARIES: readonly string[] =
  process.platform === "darwin"
    ? ["ChatGPT", "Codex"].map((app) => `/Applications/${app}.app/Contents/Resources/codex`)
    : [];

/** The program that a shell would start for a command. */
export function findTool(command: string): string | undefined {
  const name = process.platform === "win32" ? `${command}.exe` : command;
  const folders = (process.env.PATH ?? "").split(delimiter).filter(isAbsolute);
  return folders.map((folder) => join(folder, name)).find(isExecutable);
}

export function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

export interface ProbeOptions {
  cwd: string;
  /** In milliseconds. */
  timeout: number;
  signal?: AbortSignal | undefined;
}

/**
 * Runs an agent tool to look at it, not to work with it. Its home is the folder `cwd`, so that it
 * neither reads nor changes what the user has set up. Fails on a bad end and when time is up.
 */
export async function runProbe(
  executable: string,
  args: readonly string[],
  { cwd, timeout, signal }: ProbeOptions,
): Promise<string> {
  const end = await run(executable, args, {
    cwd,
    env: probeEnvironment(cwd),
    timeoutMs: timeout,
    maximumBytes: 16 * 1024 * 1024,
    signal,
  });
  if (end.code !== 0) {
    throw new Error(`${executable} ended with ${end.signal ?? `status ${end.code}`}.`);
  }
  return end.stdout.toString();
}

/** The version that an agent tool reports, such as "0.166.0". */
export async function readBinaryVersion(executable: string, signal?: AbortSignal): Promise<string> {
  const cwd = mkdtempSync(join(tmpdir(), "zundra-version-"));
  try {
    const output = await runProbe(executable, ["--version"], { cwd, timeout: 10_000, signal });
    const version = /\b\d+\.\d+\.\d+(?:-[\w.]+)?/.exec(output)?.[0];
    if (!version) throw new Error(`${executable} did not tell its version.`);
    return version;
  } finally {
    rmSync(cwd, { recursive: true, force: true });
  }
}

function probeEnvironment(home: string): Record<string, string | undefined> {
  return {
    PATH: process.env.PATH,
    SystemRoot: process.env.SystemRoot,
    HOME: home,
    USERPROFILE: home,
    TMPDIR: home,
    TMP: home,
    TEMP: home,
    DISABLE_AUTOUPDATER: "1",
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    AGY_CLI_DISABLE_AUTO_UPDATE: "true",
  };
}
