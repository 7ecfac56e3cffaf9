import { expect, test } from "vitest";
import { isSafeReadOnlyShellCommand } from "./read-only-commands.ts";

test.each([
  "git status && git diff HEAD~1 -- src/*.ts",
  "git log --oneline | head -5",
  "cd 'my folder' && ls -la",
  "LS",
  "cat <x",
  "git branch -a",
  "git branch -vv",
  "git branch --show-current",
  "git branch --list 'feature/*'",
  "git branch -r --contains HEAD",
  "git show 'HEAD@{1}:a.ts' || git show-ref",
  'grep -rn "it\'s (a)" . || ls',
  "find . -name '*.ts' -executable",
  "find . -name *.ts",
  "find $HOME/notes \\( -name a -o -name b \\) -print",
  'rg --pretty "^import .*$" "$PWD/src" *.ts',
  "git log --extended-regexp --grep=x",
  "file -b a.png",
  Array(8).fill("ls").join("|"),
])("%j only reads", (command) => {
  expect(isSafeReadOnlyShellCommand(command)).toBe(true);
});

test.each([
  // Writes by itself.
  ["git status; rm x", "git stash list", "git config user.name me", "git tag v1", "npm test"],
  ["git branch new", "git branch --all", "git branch -v new", "git branch -v -D old"],
  ["git branch -v --sort --list new", "git branch --list --edit-description"],
  ["git diff --output=F", "git log -p --output F", "git show --ext-diff", "git diff '--out'put=F"],
  [
    "find . -delete",
    "find . -exec rm {} \\;",
    "find . -fprint0 F",
    "find . -fls F",
    "find . -ok ls",
  ],
  ["rg --pre ./x y", "rg --hostname-bin=./x y", "file -C -m x", "file -bC", "file --compile"],
  // Runs something else.
  ["file-rename s/a/b/ x", "find/x", "git-x", "git show-x", "echo", "./ls", "X=1 ls", "ls\u00a0/x"],
  ["ls &", "ls > x", "ls 2>x", "cat <<x", "ls $(x)", "ls `x`", "ls\nx", "ls\rx"],
  // Speaks with another computer.
  [
    "cat < /dev/tcp/a.example/80",
    "cat </dev/'udp'/a/1",
    "cd /dev; cat <$PWD/tcp/a/1",
    "cat <~+/tcp/a/1",
  ],
  ["cat <(make)", "ls *(e:x:)", "ls ${a:=b}", "ls ${a@P}", "ls $a[1]", "ls | cat { x }"],
  // The shell makes an option of it.
  ["find . -del''ete", "find . -del\\ete", 'find . "-delete"', "find . $'-dele\\x74e'"],
  ["find . $X", "find . a$X", 'find . "$X"', "ls -- -delete; find . $_", "find . -{delete,ls}"],
  ["find . $HOME:s,/me,-delete,", 'find . "$PWD:t"', "find . $HOME{X,Y}-delete", "find . a{$,b}_"],
  ["find $PWD", "find *", "find . -delet?", "rg x *", "git diff *.ts", "rg --p''re=x y"],
  // A separator in quotes splits the text, but not the command.
  ['find . -name "x; ls" -o -delete', 'git branch -v "a|ls" b', "rg x '|ls' --pre=y"],
  // Arguments that were only joined by spaces.
  ["rg ' --pre=x ' y", "git log ' --output=x '"],
  // Beyond what is looked at.
  [Array(9).fill("ls").join("|"), `ls ${"a".repeat(3998)}`, "", "ls 'x", ["ls"], undefined],
  // Words that mean a change count wherever they stand.
  ["grep cp x", "git log --patch"],
])("refuses %j, %j and the like", (...commands) => {
  expect(commands.filter(isSafeReadOnlyShellCommand)).toEqual([]);
});
