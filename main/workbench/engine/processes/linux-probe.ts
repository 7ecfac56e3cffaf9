import { readdir, readFile, readlink, stat } from "node:fs/promises";
import {
  type RunningProcess,
  runningProcess,
  runningProcesses,
} from "@zundra/system/running-processes";
import type { ProcessProbe } from "./probe.ts";
import { theOnlyWorker, workerArguments } from "./session-worker.ts";

const established = "01";
const listening = "0A";

interface Socket {
  local: string;
  remote: string;
  state: string;
  inode: string;
}

const portText = (port: number) => port.toString(16).toUpperCase().padStart(4, "0");
/** As the system writes 127.0.0.1 and a port. */
const loopback = (port: number) => `0100007F:${portText(port)}`;

async function sockets(): Promise<Socket[]> {
  const [, ...lines] = (await readFile("/proc/net/tcp", "latin1")).trimEnd().split("\n");
  return lines.map((line) => {
    const [, local = "", remote = "", state = "", , , , , , inode = ""] = line.trim().split(/\s+/);
    return { local, remote, state, inode };
  });
}

/** The sockets that a process holds, by their inodes, in the order in which it has opened them. */
async function socketsOf(pid: number): Promise<Set<string>> {
  const folder = `/proc/${pid}/fd`;
  const numbers = (await readdir(folder)).toSorted((a, b) => Number(a) - Number(b));
  // Some are closed while one looks.
  const targets = await Promise.all(
    numbers.map((name) => readlink(`${folder}/${name}`).catch(() => "")),
  );
  return new Set(targets.flatMap((target) => /^socket:\[(\d+)\]$/.exec(target)?.[1] ?? []));
}

/** The file that a process runs, also when an update has taken its name away. */
async function programOf(pid: number): Promise<string> {
  const { dev, ino } = await stat(`/proc/${pid}/exe`, { bigint: true });
  return `${dev}:${ino}`;
}

async function fileOf(path: string): Promise<string> {
  const { dev, ino } = await stat(path, { bigint: true });
  return `${dev}:${ino}`;
}

async function isWorker({ pid }: RunningProcess, program: string): Promise<boolean> {
  try {
    const [, ...given] = (await readFile(`/proc/${pid}/cmdline`, "utf8")).split("\0");
    const isCalledSo = workerArguments.every((word, index) => given[index] === word);
    return isCalledSo && (await programOf(pid)) === program;
  } catch {
    return false;
  }
}

export const linuxProbe: ProcessProbe = {
  async identity(pid) {
    const started = runningProcess(pid)?.startedAt;
    const program = await programOf(pid).catch(() => undefined);
    return started === undefined || program === undefined ? "" : `${started}|${program}`;
  },

  async runs(pid, binary) {
    const [running, meant] = await Promise.all([programOf(pid), fileOf(binary)]).catch(() => []);
    return running !== undefined && running === meant;
  },

  sessionWorker: (root, binary) =>
    theOnlyWorker(linuxProbe, root, binary, async () => {
      const program = await fileOf(binary);
      const children = (await runningProcesses()).filter(
        ({ parent, group }) => parent === root.pid && group === root.pid,
      );
      const areWorkers = await Promise.all(children.map((child) => isWorker(child, program)));
      return children.filter((_, index) => areWorkers[index]).map(({ pid }) => pid);
    }),

  async ownsConnection({ remote, local }, owner, signal) {
    try {
      const socket = (await sockets()).find(
        (one) =>
          one.state === established &&
          one.local === loopback(remote) &&
          one.remote === loopback(local),
      );
      if (!socket || signal.aborted || !owner.alive()) return false;
      const isHeld = (await socketsOf(owner.pid)).has(socket.inode);
      return isHeld && (await linuxProbe.identity(owner.pid)) === owner.identity;
    } catch {
      return false;
    }
  },

  async listeningPorts(pid) {
    const own = await socketsOf(pid);
    const found = (await sockets()).filter(
      ({ state, local, inode }) =>
        state === listening && local.startsWith("0100007F:") && own.has(inode),
    );
    const order = [...own];
    return found
      .toSorted((a, b) => order.indexOf(a.inode) - order.indexOf(b.inode))
      .map(({ local }) => Number.parseInt(local.split(":")[1] ?? "", 16));
  },
};
