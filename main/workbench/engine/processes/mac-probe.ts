import { realpath, stat } from "node:fs/promises";
import { run as runProgram } from "@zundra/system/run";
import type { ProcessProbe } from "./probe.ts";
import { theOnlyWorker, workerArguments } from "./session-worker.ts";

const env = { PATH: "/usr/bin:/bin:/usr/sbin:/sbin", LC_ALL: "C" };
const ps = "/bin/ps";
const lsof = "/usr/sbin/lsof";

interface Limits {
  timeoutMs: number;
  maximumBytes: number;
  signal?: AbortSignal;
}

const brief: Limits = { timeoutMs: 2000, maximumBytes: 16 * 1024 };
const thorough: Limits = { timeoutMs: 2500, maximumBytes: 128 * 1024 };

/** Asks the system's own tools, which may take a while. */
export function macProbe(run = runProgram): ProcessProbe {
  const ask = async (file: string, args: readonly string[], limits: Limits): Promise<string> => {
    const { code, stdout } = await run(file, args, { env, ...limits });
    if (code !== 0) throw new Error("The system told nothing of the process.");
    return stdout.toString().trim();
  };
  const describe = (pid: number, limits = brief) =>
    ask(ps, ["-ww", "-p", String(pid), "-o", "lstart=", "-o", "comm="], limits);

  /** Whether the process runs this very file, and not only one that is called so. */
  const runsFile = async (pid: number, program: string, inode: string): Promise<boolean> => {
    const args = ["-nP", "-a", "-p", String(pid), "-d", "txt", "-Fpin"];
    const [owner, ...lines] = (await ask(lsof, args, thorough)).split("\n");
    const places = lines.flatMap((line, index) =>
      lines[index - 1] === `i${inode}` && line.startsWith("n") ? [line.slice(1)] : [],
    );
    const real = await Promise.all(places.map((path) => realpath(path).catch(() => "")));
    return owner === `p${pid}` && real.includes(program);
  };

  const probe: ProcessProbe = {
    identity: (pid) => describe(pid).catch(() => ""),

    async runs(pid, binary) {
      const described = await describe(pid).catch(() => "");
      return described.endsWith(` ${binary}`);
    },

    sessionWorker: (root, binary) =>
      theOnlyWorker(probe, root, binary, async () => {
        const program = await realpath(binary);
        const { ino } = await stat(program, { bigint: true });
        const begins = [binary, program].map((path) => [path, ...workerArguments, ""].join(" "));
        const listed = await ask("/usr/bin/pgrep", ["-P", String(root.pid)], brief);
        const workers: number[] = [];
        for (const pid of listed.split(/\s+/).map(Number)) {
          const columns = ["-o", "ppid=", "-o", "pgid=", "-o", "command="];
          const line = await ask(ps, ["-ww", "-p", String(pid), ...columns], thorough);
          const [, parent, group, command = ""] = /^(\d+)\s+(\d+)\s+(.*)$/s.exec(line) ?? [];
          const isChild = Number(parent) === root.pid && Number(group) === root.pid;
          const isCalledSo = begins.some((begin) => command.startsWith(begin));
          if (isChild && isCalledSo && (await runsFile(pid, program, String(ino)))) {
            workers.push(pid);
          }
        }
        return workers;
      }),

    async ownsConnection({ remote, local }, owner, signal) {
      const args = ["-nP", "-a", "-p", String(owner.pid), "-iTCP", "-sTCP:ESTABLISHED", "-Fpn"];
      try {
        const [first, ...lines] = (await ask(lsof, args, { ...thorough, signal })).split("\n");
        const isHeld =
          first === `p${owner.pid}` &&
          !lines.some((line) => line.startsWith("p")) &&
          lines.includes(`n127.0.0.1:${remote}->127.0.0.1:${local}`);
        return isHeld && (await describe(owner.pid, { ...brief, signal })) === owner.identity;
      } catch {
        return false;
      }
    },

    async listeningPorts(pid) {
      const args = ["-nP", "-a", "-p", String(pid), "-iTCP", "-sTCP:LISTEN", "-Fn"];
      const lines = (await ask(lsof, args, thorough)).split("\n");
      const ports = lines.flatMap((line) => /^n127\.0\.0\.1:(\d+)$/.exec(line)?.[1] ?? []);
      return [...new Set(ports.map(Number))].filter((port) => port > 0 && port <= 65_535);
    },
  };
  return probe;
}
