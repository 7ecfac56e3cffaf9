import { realpathSync } from "node:fs";
import { isAbsolute } from "node:path";
import { run as runProgram } from "@zundra/system/run";
import { runSystemCommand, systemToolEnvironment } from "@zundra/system/system-command";
import * as z from "zod";
import { askPowershell, cleanOutput, powershellArguments } from "./powershell.ts";

/** A process that the program started, or one that belongs to it, told apart from any later one. */
export interface OwnedProcessRecord {
  pid: number;
  /** When the process started and its program: ids are used again, both together are not. */
  identity: string;
  alive(): boolean;
}

const writeIdentity =
  "[Console]::Write([string]$process.StartTime.ToUniversalTime().Ticks + '|' + $process.Path)";

const childSchema = z.object({
  pid: z.int().positive(),
  exe: z.string().min(1),
  cmd: z.string().min(1),
});

/** Start time and program of a process, or "" when they can't be told. */
export function win32ProcessIdentity(pid: number, run = runSystemCommand): string {
  if (!Number.isSafeInteger(pid) || pid <= 0) return "";
  const script = `$process = Get-Process -Id ${pid}; ${writeIdentity}`;
  return askPowershell(run, script, { timeoutMs: 3000, maximumBytes: 16 * 1024 }) ?? "";
}

/** Finds the one session worker that the engine process `root` started from `binary`. */
export function win32DirectWorker(
  root: OwnedProcessRecord,
  binary: string,
  run = runSystemCommand,
): OwnedProcessRecord {
  const isRootOurs = root.alive() && win32ProcessIdentity(root.pid, run) === root.identity;
  if (!isRootOurs || !isAbsolute(binary)) throw new Error("Zundra lost its owning ACP process.");

  const program = realpathSync(binary).toLowerCase();
  const workers = childrenOf(root.pid, run).filter(
    ({ exe, cmd }) => /\bacp\s+--worker\b/i.test(cmd) && leadsTo(exe, program),
  );
  const [worker] = workers;
  if (!worker || workers.length > 1) {
    throw new Error("Zundra could not verify a unique ACP session worker.");
  }
  const identity = win32ProcessIdentity(worker.pid, run);
  if (!identity || !root.alive()) throw new Error("Zundra's ACP session worker exited.");
  return { pid: worker.pid, identity, alive: () => root.alive() };
}

/**
 * Whether the program at the other end of a connection to one of our ports is `owner`. Never fails:
 * what can't be proved is not so.
 */
export async function win32CliOwnsSocket(
  remotePort: number,
  localPort: number,
  owner: OwnedProcessRecord,
  signal: AbortSignal,
  run = runProgram,
): Promise<boolean> {
  const isAskable = Number.isSafeInteger(remotePort) && Number.isSafeInteger(localPort);
  if (!isAskable || !owner.alive() || signal.aborted) return false;
  const script = [
    "$connection = Get-NetTCPConnection -State Established -ErrorAction SilentlyContinue" +
      ` -LocalAddress 127.0.0.1 -LocalPort ${remotePort}` +
      ` -RemoteAddress 127.0.0.1 -RemotePort ${localPort} | Select-Object -First 1`,
    `if (-not $connection -or $connection.OwningProcess -ne ${owner.pid}) { exit 2 }`,
    `$process = Get-Process -Id ${owner.pid} -ErrorAction SilentlyContinue`,
    "if (-not $process) { exit 3 }",
    writeIdentity,
  ].join("; ");
  try {
    const { code, stdout } = await run("powershell.exe", powershellArguments(script), {
      env: systemToolEnvironment(),
      timeoutMs: 3500,
      maximumBytes: 32 * 1024,
      signal,
    });
    const identity = cleanOutput(stdout.toString());
    return code === 0 && owner.alive() && identity !== "" && identity === owner.identity;
  } catch {
    return false;
  }
}

function childrenOf(pid: number, run: typeof runSystemCommand): z.infer<typeof childSchema>[] {
  const script =
    `Get-CimInstance Win32_Process -Filter 'ParentProcessId = ${pid}' | ForEach-Object {` +
    " @{ pid = [int]$_.ProcessId; exe = $_.ExecutablePath; cmd = $_.CommandLine } }" +
    " | ConvertTo-Json -Compress";
  const output = askPowershell(run, script, { timeoutMs: 4000, maximumBytes: 64 * 1024 });
  if (output === undefined) throw new Error("The processes of this computer could not be listed.");
  if (output === "") return [];
  // PowerShell writes a list of one as the record alone.
  const records = [JSON.parse(output) as unknown].flat();
  return records.flatMap((record) => childSchema.safeParse(record).data ?? []);
}

function leadsTo(path: string, program: string): boolean {
  try {
    return realpathSync(path).toLowerCase() === program;
  } catch {
    return false;
  }
}
