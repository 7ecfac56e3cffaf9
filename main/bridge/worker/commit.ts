import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { lstatSync, readFileSync, realpathSync, renameSync } from "node:fs";
import { join, resolve } from "node:path";
import { runSystemCommand } from "@zundra/system/system-command";
import { powershellArguments } from "../../platform/powershell.ts";
import { BridgeError } from "../context.ts";

/**
 * "exchange" puts the new entry `from` in the place of `to`, whose former entry then has the name `former`.
 * "exclusive" moves `from` to `to`, and fails with "conflict" where something is already.
 */
export type Commit = {
  exchange(from: string, to: string, former: string): void;
  exclusive(from: string, to: string): void;
};

type Action = "exchange" | "exclusive";

const helperMs = 5000;
const environment = { PATH: "/usr/bin:/bin" };

/** The same in perl, for computers without a compiler. */
const perlScript = `
my ($call, $here, $how, $from, $to) = @ARGV;
exit 0 if syscall($call + 0, $here + 0, $from, $here + 0, $to, $how + 0) == 0;
exit($! == 17 || $! == 2 ? 4 : 1);`;
/** The system's call for it by system and processor, and its word for the current folder. */
const perlCalls: Readonly<Record<string, readonly [call: number, here: number]>> = {
  "linux-x64": [316, -100],
  "linux-arm64": [276, -100],
  "darwin-x64": [488, -2],
  "darwin-arm64": [488, -2],
};

type Helper = { file: string; argsOf: (action: Action) => string[] };

/** Node can neither swap two files nor move one only where none is. */
export function commitWith(programFolder: string): Commit {
  if (process.platform === "win32") return windowsCommit;
  let helper: Helper | undefined;
  const run = (action: Action, from: string, to: string) => {
    helper ??= builtHelper(programFolder) ?? perlHelper();
    const args = [...helper.argsOf(action), from, to];
    const options = { env: environment, stdio: "ignore", timeout: helperMs } as const;
    const { status } = spawnSync(helper.file, args, options);
    if (status === 4) throw new BridgeError("conflict");
    if (status !== 0) throw new BridgeError("commit_helper_unavailable");
  };
  return {
    exchange(from, to, former) {
      run("exchange", from, to);
      // Nobody else knows this name.
      renameSync(from, former);
    },
    exclusive: (from, to) => run("exclusive", from, to),
  };
}

const sha256Of = (path: string) => createHash("sha256").update(readFileSync(path)).digest("hex");

/** Where the build leaves the program that it makes from `source`. */
const helperFolders = ["resources/bridge-commit-native", "dist/bridge-commit-native"];

/** Runs only what was made here, from this very source. */
function builtHelper(programFolder: string): Helper | undefined {
  for (const place of helperFolders) {
    try {
      const source = sha256Of(join(programFolder, "resources/bridge-commit.c"));
      const folder = join(programFolder, place, `${process.arch}-${source.slice(0, 20)}`);
      const file = join(folder, "bridge-commit");
      const identity = JSON.parse(readFileSync(join(folder, "identity.json"), "utf8")) as unknown;
      const expected = { source, arch: process.arch, binary: sha256Of(file) };
      const isOurs =
        realpathSync(folder) === folder &&
        lstatSync(file).isFile() &&
        JSON.stringify(identity) === JSON.stringify(expected);
      if (isOurs) return { file, argsOf: (action) => [action] };
    } catch {
      // There was no compiler.
    }
  }
  return undefined;
}

function perlHelper(): Helper {
  const call = perlCalls[`${process.platform}-${process.arch}`];
  if (!call) throw new BridgeError("commit_helper_unavailable");
  const flags = { exchange: 2, exclusive: process.platform === "darwin" ? 4 : 1 };
  return {
    file: "perl",
    argsOf: (action) => ["-e", perlScript, ...call.map(String), String(flags[action])],
  };
}

const powershellMs = 20_000;

/** .NET has both moves. Paths go through variables, so that no name can become a command. */
function runInPowershell(call: string, from: string, to: string, former = ""): void {
  const system = process.env.SystemRoot ?? String.raw`C:\Windows`;
  const program = join(system, "System32", "WindowsPowerShell", "v1.0", "powershell.exe");
  const variables = {
    ZUNDRA_FROM: resolve(from),
    ZUNDRA_TO: resolve(to),
    ZUNDRA_OLD: former && resolve(former),
  };
  const limits = { timeoutMs: powershellMs, variables };
  const { status } = runSystemCommand(program, powershellArguments(`[IO.File]::${call}`), limits);
  if (status !== 0) throw new BridgeError("conflict");
}

const windowsCommit: Commit = {
  exchange: (from, to, former) =>
    runInPowershell("Replace($env:ZUNDRA_FROM, $env:ZUNDRA_TO, $env:ZUNDRA_OLD)", from, to, former),
  exclusive: (from, to) => runInPowershell("Move($env:ZUNDRA_FROM, $env:ZUNDRA_TO)", from, to),
};
