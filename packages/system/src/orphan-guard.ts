import { spawn, type ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";

/** The variable by which a child is found that was made, but not yet told of. */
const markName = "ZUNDRA_LAUNCH";

/**
 * Reads "+ <group>" and "- <group>" lines, and "? <mark>" before each child is made. When its input
 * ends, the program that wrote them is gone, whatever ended it, and the groups still listed are ended
 * too. A child that was just being made has its mark once it runs its own program, a moment later.
 */
const posixGuard = `
groups=' '
mark=
while read -r change group; do
  case $change in
    '?') mark=$group ;;
    +) groups="$groups$group "; mark= ;;
    -) groups="\${groups%% $group *} \${groups#* $group }" ;;
  esac
done
if [ -n "$mark" ]; then
  sleep 0.1
  for file in $(grep -ls "${markName}=$mark" /proc/[0-9]*/environ); do
    group=\${file#/proc/}
    groups="$groups\${group%/environ} "
  done
fi
for group in $groups; do kill -s TERM -- "-$group"; done 2>/dev/null
[ -z "\${groups# }" ] || sleep 1
for group in $groups; do kill -s KILL -- "-$group"; done 2>/dev/null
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
  readonly #groups = new Set<number>();
  #process: ChildProcess | undefined;

  add(group: number): void {
    this.#groups.add(group);
    this.#tell(`+ ${group}\n`);
  }

  remove(group: number): void {
    if (this.#groups.delete(group)) this.#tell(`- ${group}\n`);
  }

  /** Comes before a child is made. Gives what its environment needs besides. */
  expectChild(): Record<string, string> {
    this.#start();
    const mark = randomUUID();
    this.#tell(`? ${mark}\n`);
    return { [markName]: mark };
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
    guard.on("error", forget).on("exit", forget);
    guard.stdin.on("error", forget);
    guard.unref();
    (guard.stdin as unknown as { unref(): void }).unref();
    for (const group of this.#groups) this.#tell(`+ ${group}\n`);
  }

  #tell(line: string): void {
    this.#process?.stdin?.write(line);
  }
}
