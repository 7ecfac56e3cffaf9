import { existsSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { mkdir, mkdtemp } from "node:fs/promises";
import { join } from "node:path";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { run } from "@zundra/system/run";
import { sha256 } from "@zundra/system/sha256";
import { systemToolEnvironment } from "@zundra/system/system-command";
import * as z from "zod";
import { powershellArguments } from "../platform/powershell.ts";
import { type AskHelper, runHelper } from "./ask-helper.ts";
import type { DesktopControl } from "./desktop-control.ts";

export interface WindowsControlOptions {
  /** The helper's program text, in C#. */
  sourceFile: string;
  /** Where the program's own runtimes are kept. */
  runtimeFolder: string;
  environment?: NodeJS.ProcessEnv;
}

const buildLimitMs = 20_000;

const words = {
  timeout: "Windows computer-control helper timed out.",
  exit: "Win32 helper exited",
  invalid: "Invalid JSON from Windows computer-control helper.",
};

const references = [
  "UIAutomationClient",
  "UIAutomationTypes",
  "WindowsBase",
  "System.Drawing",
  "System.Windows.Forms",
  "System.Web.Extensions",
];

/** Runs the same text where nothing can compile it for good. */
const script = `
Add-Type -TypeDefinition $env:ZUNDRA_WIN32_CS -ReferencedAssemblies ${references.join(",")}
$words = [string[]]@($env:ZUNDRA_WIN32_ARGS | ConvertFrom-Json | ForEach-Object { $_ })
[void][ZundraComputerControlWin32]::Main($words)`;

const stampSchema = z.object({
  format: z.literal(1),
  sourceSha256: z.string(),
  arch: z.string(),
});

/**
 * Works on the desktop of Windows through a helper that the program makes when it is first needed, with the compiler
 * that every Windows has.
 */
export function windowsControl(options: WindowsControlOptions): DesktopControl {
  const { sourceFile, environment = systemToolEnvironment() } = options;
  let source: string | undefined;
  let making: Promise<string | undefined> | undefined;

  /** A build that failed is tried again by the next question. */
  async function helper(text: string): Promise<string | undefined> {
    const work = (making ??= makeHelper(text, options));
    const made = await work.catch(() => undefined);
    if (made !== undefined && existsSync(made)) return made;
    if (making === work) making = undefined;
    return undefined;
  }

  const ask: AskHelper = async (args, input, signal) => {
    source ??= readFileSync(sourceFile, "utf8");
    const file = await helper(source);
    signal?.throwIfAborted();
    const env = { ...environment, ZUNDRA_HOST_PID: String(process.pid) };
    if (file) return runHelper(file, { args, input, signal, env, words });
    // A variable can hold little more.
    const text = source.replace(/^ +/gm, "");
    const more = { ZUNDRA_WIN32_CS: text, ZUNDRA_WIN32_ARGS: JSON.stringify(args) };
    return runHelper("powershell.exe", {
      // Its input is the helper's.
      args: ["-InputFormat", "None", ...powershellArguments(script)],
      input,
      signal,
      env: { ...env, ...more },
      words: { ...words, timeout: "Windows UI Automation timed out." },
    });
  };

  return {
    platform: "win32",
    isReady: () => true,
    async ask(args, input, signal) {
      signal?.throwIfAborted();
      try {
        return await ask(args, input, signal);
      } catch (error) {
        // A program that is killed here can't let go of the mouse before it ends.
        if (args[0] === "act") await ask(["let-go"]).catch(() => undefined);
        throw error;
      }
    },
  };
}

/** Gives the program; nothing where there is no compiler. */
async function makeHelper(
  text: string,
  { runtimeFolder, environment = systemToolEnvironment() }: WindowsControlOptions,
): Promise<string | undefined> {
  const { arch } = process;
  const sourceSha256 = sha256(text);
  const base = privateRuntimeDirectory(runtimeFolder, ["computer-control-win32"]);
  const folder = join(base, `uia-v1-${arch}-${sourceSha256.slice(0, 20)}`);
  const program = join(folder, "computer-control.exe");
  const stamp = { format: 1, sourceSha256, arch } as const;
  if (isMadeFrom(stamp, folder, program)) return program;
  const compiler = findCompiler(environment);
  if (!compiler) return undefined;

  const stage = await mkdtemp(join(base, ".stage-"));
  try {
    const file = join(stage, "computer-control.cs");
    const made = join(stage, "computer-control.exe");
    writeFileSync(file, text);
    const args = [
      "/nologo",
      "/optimize+",
      "/target:exe",
      `/lib:${compiler.libraries}`,
      ...references.map((name) => `/r:${name}.dll`),
      `/out:${made}`,
      file,
    ];
    const limits = { timeoutMs: buildLimitMs, maximumBytes: 1024 * 1024 };
    const { code } = await run(compiler.file, args, { env: environment, ...limits });
    if (code !== 0 || !existsSync(made)) return undefined;
    writeFileSync(join(stage, "BUILD.json"), JSON.stringify(stamp));
    await mkdir(folder, { recursive: true });
    try {
      renameSync(made, program);
      renameSync(join(stage, "BUILD.json"), join(folder, "BUILD.json"));
    } catch (error) {
      // Another program of ours was quicker, and runs it already.
      if (!existsSync(program)) throw error;
    }
    return program;
  } finally {
    rmSync(stage, { recursive: true, force: true });
  }
}

function isMadeFrom(stamp: z.infer<typeof stampSchema>, folder: string, program: string): boolean {
  try {
    const found = stampSchema.parse(JSON.parse(readFileSync(join(folder, "BUILD.json"), "utf8")));
    const isSame = found.sourceSha256 === stamp.sourceSha256 && found.arch === stamp.arch;
    return isSame && statSync(program).isFile();
  } catch {
    return false;
  }
}

/** The compiler of the .NET Framework, and the folder with the libraries that reach into windows. */
function findCompiler({ SYSTEMROOT, WINDIR }: NodeJS.ProcessEnv) {
  const framework = join(SYSTEMROOT || WINDIR || "C:\\Windows", "Microsoft.NET");
  const folders = ["Framework64", "Framework"].map((name) => join(framework, name, "v4.0.30319"));
  const file = folders.map((folder) => join(folder, "csc.exe")).find((path) => existsSync(path));
  const libraries = folders.map((folder) => join(folder, "WPF"));
  return file && { file, libraries: libraries.find((path) => existsSync(path)) ?? libraries[1] };
}
