import { execFileSync, spawnSync } from "node:child_process";
import { randomInt } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { chanceFrom, type Chance } from "../../../tests/chats/random-steps.ts";
import { isSafeReadOnlyShellCommand } from "./read-only-commands.ts";

/**
 * A shell in which nothing can happen but a mark: for each program that may run unasked it has one that
 * leaves the mark where the real one would write or start something, and so does any other program.
 * Only what `git branch` does with its words is left to git itself.
 */
const canaryShell = String.raw`
mark() { : > "$MARK"; }
command_not_found_handle() { mark; }
for name in grep egrep fgrep ls wc head tail cat stat uname which; do eval "$name() { :; }"; done
find() { for word; do case $word in -delete|-exec*|-ok*|-fls|-fprint*) mark; esac; done; }
rg() { for word; do case $word in --pre|--pre=*|--hostname-bin*) mark; esac; done; }
file() { for word; do [[ $word =~ ^-[[:alnum:]]*C|^--co ]] && mark; done; }
git() {
  case $1 in
    branch) "$GIT" "$@" ;;
    status|diff|log|show|diff-files)
      for word; do case $word in --out|--outp*[!-]|--output=*|--ext|--ext-*) mark; esac; done ;;
    *) mark ;;
  esac
}
for line; do cd "$WORK"; eval "$line" < /dev/null; done
`;

const programs =
  "ls|cat a.txt|grep x a.txt|head -1|wc|find .|find . -name x|rg x|file -b a.txt|cd sub|git status|" +
  "git diff|git log -p|git show|git branch -v|git branch --list|git diff-files|mark";
/** What could leave a mark, or hide what does. */
const additions =
  "--output=x|--output x|--ext-diff|new|-D old|-v|--list|--edit-description|--contains|-o|-- |-|-C|-m x|" +
  "-delete|-exec mark ;|-exec mark {} +|-ok mark ;|-fprint x|-fls x|--pre=mark|--pre mark|--compile|" +
  "$OPTION|$X|${X}|$_|$HOME|*|-*|--*|{-delete,x}|$(mark)|`mark`|<(mark)|> mark|2>mark|<a.txt|a.txt|~|#";
const joints = [" | ", "|", " && ", "; ", ";", " || ", " & ", "|&", "\n"];
const disturbances = "'\"\\$`{}()<>|&;*?[]~!#= \t\n,-".split("");

function randomLine(random: Chance): string {
  const command = () => {
    const words = [random.pick(programs.split("|"))];
    for (let count = random.below(4); count > 0; count--) {
      words.push(random.pick(additions.split("|")));
    }
    return words.join(" ");
  };
  let line = command();
  while (random.below(2)) line += random.pick(joints) + command();
  while (random.below(3)) {
    const start = random.below(line.length);
    const end = start + random.below(line.length - start);
    const mark = random.pick(disturbances);
    // Around some letters, as quotes stand, or in one place alone.
    const closing = random.below(2) ? mark : "";
    line = line.slice(0, start) + mark + line.slice(start, end) + closing + line.slice(end);
  }
  return line;
}

let folder: string;
const git = execFileSync("which", ["git"]).toString().trim();

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-canary-"));
  mkdirSync(join(folder, "sub"));
  for (const name of ["a.txt", "--output=c", "-delete", "--pre=mark"]) {
    writeFileSync(join(folder, name), "");
  }
  const call = (...args: string[]) => execFileSync(git, args, { cwd: folder });
  call("init", "--quiet", "--initial-branch=main");
  const author = ["-c", "user.name=a", "-c", "user.email=a@b.c"];
  call(...author, "commit", "--quiet", "--allow-empty", "--message=one");
  call("branch", "old");
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Whether the lines, run one after the other, leave anything behind. */
function leaveTrace(lines: readonly string[]): boolean {
  const marks = ["mark", "sub/mark"].map((name) => join(folder, name));
  for (const mark of marks) rmSync(mark, { force: true });
  const variables = { GIT: git, WORK: folder, MARK: marks[0], HOME: folder };
  const { error } = spawnSync("/bin/bash", ["-c", canaryShell, "bash", ...lines], {
    env: { ...variables, PATH: "", OPTION: "--output=x", X: "-delete", GIT_EDITOR: "false" },
    stdio: "ignore",
    timeout: 30_000,
  });
  if (error) throw error;
  const branches = execFileSync(git, ["branch"], { cwd: folder }).toString();
  return marks.some(existsSync) || branches !== "* main\n  old\n";
}

test("of 3000 hostile lines, those that count as harmless leave no trace", () => {
  expect(leaveTrace(["find . $X"])).toBe(true);
  const seed = randomInt(0x7fff_ffff);
  const random = chanceFrom(seed);
  const lines = Array.from({ length: 3000 }, () => randomLine(random));
  const harmless = lines.filter(isSafeReadOnlyShellCommand);
  if (!leaveTrace(harmless)) return;
  const guilty = harmless.find((line) => leaveTrace([line]));
  expect.fail(`${JSON.stringify(guilty)} of seed ${seed} left a trace.`);
}, 30_000);
