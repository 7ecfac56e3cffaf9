import { spawn, type ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import { markVariable } from "./launch-mark.ts";

/**
 * Reads "+ <group> <mark>" and "- <group> <mark>" lines, and "? <mark>" before each child is made. When
 * its input ends, the program that wrote them is gone, whatever ended it, and the groups still listed
 * are ended too, with all that left them. A child that was just being made has its mark once it runs
 * its own program, a moment later: the second look finds it.
 */
const posixGuard = `
groups=' '
marks=' '
expected=
while read -r change group mark; do
  case $change in
    '?') expected=$group ;;
    +) groups="$groups$group "; marks="$marks$mark "; expected= ;;
    -) groups="\${groups%% $group *} \${groups#* $group }"; marks="\${marks%% $mark *} \${marks#* $mark }" ;;
  esac
done
end() {
  for group in $groups; do
    kill -s "$1" -- "-$group"
    for file in $(grep -Els "[)] [A-Z]( [0-9]+){2} $group " /proc/[0-9]*/stat); do
      process=\${file#/proc/}
      kill -s "$1" "\${process%/stat}"
    done
  done
  for mark in $marks $expected; do
    for file in $(grep -ls "${markVariable}=$mark" /proc/[0-9]*/environ); do
      process=\${file#/proc/}
      kill -s "$1" "\${process%/environ}"
    done
  done
} 2>/dev/null
[ -n "\${marks# }$expected" ] || exit
end TERM
sleep 1
end KILL
`;

const windowsGuard = `
const groups = new Set();
const { execFileSync } = require("node:child_process");
require("node:readline").createInterface({ input: process.stdin })
  .on("line", (line) => {
    const [change, group] = line.split(" ");
    if (change === "+") groups.add(group); else if (change === "-") groups.delete(group);
  })
  .on("close", () => {
    for (const group of groups) {
      try { execFileSync("taskkill.exe", ["/PID", group, "/T", "/F"], { stdio: "ignore" }); } catch {}
    }
  });
`;

/**
 * Sees to it that no child outlives this program, even one that is killed and can't clean up. The
 * guard is a process of its own, in a session of its own, that holds the other end of a pipe.
 *
 * Elsewhere than on Linux it can't find a child that is being made in the very millisecond of the
 * kill. Agents then end by themselves, since their input closes.
 */
export class OrphanGuard {
  /** The mark of each group. */
  readonly #groups = new Map<number, string>();
  #process: ChildProcess | undefined;

  add(group: number, mark: string): void {
    this.#groups.set(group, mark);
    this.#tell(`+ ${group} ${mark}\n`);
  }

  remove(group: number): void {
    const mark = this.#groups.get(group);
    if (this.#groups.delete(group)) this.#tell(`- ${group} ${mark}\n`);
  }

  /** Comes before a child is made. Gives the mark that its environment must hold. */
  expectChild(): string {
    this.#start();
    const mark = randomUUID();
    this.#tell(`? ${mark}\n`);
    return mark;
  }

  #start(): void {
    if (this.#process) return;
    const [file, option, script] =
      process.platform === "win32"
        ? ([process.execPath, "-e", windowsGuard] as const)
        : (["/bin/sh", "-c", posixGuard] as const);
    const guard = spawn(file, [option, script], {
      cwd: "/",
      detached: true,
      env: { PATH: process.env.PATH },
      stdio: ["pipe", "ignore", "ignore"],
      windowsHide: true,
    });
    this.#process = guard;
    const forget = () => {
      if (this.#process === guard) this.#process = undefined;
    };
    guard.on("error", forget).on("exit", (_code, signal) => {
      forget();
      // Somebody killed it. One that ends by itself can't work here, and would do so again.
      if (signal && this.#groups.size > 0) this.#start();
    });
    guard.stdin.on("error", forget);
    guard.unref();
    (guard.stdin as unknown as { unref(): void }).unref();
    for (const [group, mark] of this.#groups) this.#tell(`+ ${group} ${mark}\n`);
  }

  #tell(line: string): void {
    this.#process?.stdin?.write(line);
  }
}
