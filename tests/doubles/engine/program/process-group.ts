import { execFileSync } from "node:child_process";

interface Listed {
  pid: number;
  parent: number;
  group: number;
}

function processes(): Listed[] {
  const text = execFileSync("ps", ["-A", "-o", "pid=,ppid=,pgid="], { encoding: "utf8" });
  return text
    .trim()
    .split("\n")
    .map((line) => line.trim().split(/\s+/).map(Number))
    .map(([pid, parent, group]) => ({ pid: pid!, parent: parent!, group: group! }));
}

function kill(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // It has ended meanwhile.
  }
}

/** Ends a process with all that it has started. */
export function endTree(root: number | undefined): void {
  if (root === undefined) return;
  const all = processes();
  const ended = new Set([root]);
  // A child may be listed before its parent.
  for (let before = 0; before < ended.size;) {
    before = ended.size;
    for (const { pid, parent } of all) if (ended.has(parent)) ended.add(pid);
  }
  for (const pid of ended) kill(pid);
}

/** Ends whatever else is left in the engine's own group. */
export function endGroup(): void {
  const all = processes();
  const own = all.find(({ pid }) => pid === process.pid)?.group;
  // A worker leaves the one that has started it. Started by hand from a shell, the group has others in it.
  const kept = [process.pid, process.ppid];
  if (own === undefined || !kept.includes(own)) return;
  for (const { pid, group } of all) if (group === own && !kept.includes(pid)) kill(pid);
}
