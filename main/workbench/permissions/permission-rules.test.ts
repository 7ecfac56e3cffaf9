import { describe, expect, it, test } from "vitest";
import {
  allowedByZundraRules,
  blockedByZundraRules,
  validateZundraPermissions,
  type PermissionOperation,
} from "./permission-rules.ts";

describe("rules that the user wrote", () => {
  it("are kept trimmed and once, in their order", () => {
    const allow = [" command(git status) ", "read_file(*)", "command(git status)"];
    expect(validateZundraPermissions({ allow, deny: ["mcp(files/*)"] })).toEqual({
      allow: ["command(git status)", "read_file(*)"],
      ask: [],
      deny: ["mcp(files/*)"],
    });
  });

  it.each([
    [[], "Permissions must contain allow, ask and deny lists."],
    [{ never: [] }, "Unknown permission list."],
    [{ deny: Array(201).fill("mcp(*)") }, "Use at most 200 rules in each permission list."],
    [{ deny: ["command(a\nb)"] }, "Each permission rule must be a single line."],
    [{ deny: [`command(${"a".repeat(1992)})`] }, "Each permission rule must be a single line."],
    [{ deny: ["shell(rm)"] }, "Use action(target) for each permission rule."],
    [{ deny: ["command()"] }, "Use action(target) for each permission rule."],
    [{ deny: ["command(regex:(?=a))"] }, "The command expression must be a valid RE2 pattern."],
    [
      { deny: Array(200).fill(`command(regex:${"(?:[a-z]{9}){99}".repeat(120)})`) },
      "The command expression repeats too much.",
    ],
    [
      { deny: [`command(regex:[${String.raw`\pL`.repeat(600)}])`] },
      "The command expression repeats too much.",
    ],
    [{ deny: ["read_file(src/*.ts)"] }, "Use a directory path or * for file access."],
    [{ deny: ["read_url(https://a.b)"] }, "Use a hostname or * for URL access."],
    [{ deny: ["mcp(files)"] }, "Use mcp(server/tool) or mcp(server/*)."],
  ])("are refused when they are %j", (value, message) => {
    expect(() => validateZundraPermissions(value)).toThrow(message);
  });
});

const canonical = (path: string) => {
  if (path.includes("unknown")) throw new Error("EACCES");
  return path.replace("/link", "/real");
};
const call = (operation: Partial<PermissionOperation>): PermissionOperation => ({
  kind: "read",
  paths: [],
  roots: ["/code/a", "/code/b"],
  tool: "tool",
  ...operation,
});

test.each<[rule: string, command: string, denied: boolean, allowed: boolean]>([
  ["command(rm)", "ls && rm x", true, false],
  ["command(rm)", "sudo rm x", true, false],
  ["command(rm)", "a&rm x", true, false],
  ["command(rm)", "(rm x)", true, false],
  ["command(rm)", "echo $(rm x)", true, false],
  ["command(rm)", "echo `rm x`", true, false],
  ["command(rm)", "bash -c 'rm x'", true, false],
  ["command(rm)", 'r\\m x; "rm" y', true, false],
  ["command(rm)", "cat <x>y\nrm x", true, false],
  ["command(rm)", "r\\\nm x", true, false],
  ["command(rm)", "# \\\nrm x", true, false],
  ["command(rm)", "/usr/bin/RM x; ls", true, false],
  ["command(ls /bin/)", "ls", false, false],
  ["command(rm)", "ls | {rm,x}", true, false],
  ["command(rm)", "ls; rm${IFS}x", true, false],
  ["command(git push)", "git -c a.b=c --no-pager -C x push", true, false],
  ["command(git commit)", 'git -c user.name="Bot B" commit -m x', true, false],
  ["command(git push)", "git -C '/home/me/my project' 2>&1 push", true, false],
  ["command(git push)", "git -C my\\ project >> 'a log' push", true, false],
  ["command(git push)", `bash -c "git -C 'a b' push"`, true, false],
  ["command(git push)", "echo x # don't\ngit -C 'a b' push", true, false],
  ["command(git push)", "git -C $(cd `pwd` && pwd) push", true, false],
  ["command(git push)", "git -C ${HOME} push", true, false],
  ["command(git push)", String.raw`git -C $'it\'s here' push`, true, false],
  ["command(git push)", "git -C x commit -m 'now push'", false, false],
  ["command(git push)", "git -C x log; push", false, false],
  ["command(a a a a a a a a z)", `a${" -x a".repeat(60)} a`, false, false],
  ["command(ls)", "ls *(e:make:)", true, false],
  ["command(ls)", "ls\u00a0/../x", true, false],
  ["command(rm)", "rmdir x; farm; ls charm", false, false],
  ["command(git  status)", "git status -s", true, true],
  ["command(git status)", "git status; ls", true, false],
  ["command(git status)", "git status\nls", true, false],
  ["command(git status)", "git statusx", false, false],
  ["command(echo off)", "echo\noff", false, false],
  ["command(make 2>log)", "make 2>log", true, true],
  ["command(regex:rm|mv)", "ls; mv x y", true, false],
  ["command(regex:ls( -l)?)", "ls -l", true, true],
  ["command(regex:()", "ls", true, false],
  [`command(regex:(?:${"[a-z]".repeat(9)}){99})`, "ab".repeat(50_000), true, false],
  ["command(*)", "ls; rm x", true, true],
  ["unsandboxed(*)", "ls", false, false],
  ["shell(rm)", "ls", true, false],
])("%s and the command %j: denied %s, allowed %s", (rule, command, denied, allowed) => {
  const operation = call({ kind: "execute", command });
  expect(blockedByZundraRules([rule], operation, canonical)).toBe(denied);
  expect(allowedByZundraRules([rule], operation, canonical)).toBe(allowed);
});

test.each<[string, Partial<PermissionOperation>, denied: boolean, allowed: boolean]>([
  ["read_file(src)", { paths: ["/code/b/src/x", "/etc/x"] }, true, false],
  ["read_file(src)", { paths: ["/code/a/src", "/code/b/src/x"] }, true, true],
  ["read_file(src)", { paths: ["/code/a/src2/x"] }, false, false],
  ["read_file(src)", { paths: ["/code/a/src/x"], kind: "edit" }, true, false],
  ["read_file(/real)", { paths: ["/link/x"], kind: "execute" }, true, false],
  ["read_file(/real)", { paths: ["/unknown"] }, true, false],
  ["read_file(*)", { paths: [] }, false, false],
  ["write_file(src)", { paths: ["/code/a/src/x"] }, false, true],
  ["write_file(*)", { paths: ["/x"], kind: "edit" }, true, true],
  ["read_url(a.com)", { urls: ["https://www.A.com/x"] }, true, true],
  ["read_url(a.com)", { urls: ["https://a.com./x", "https://b.com"] }, true, false],
  ["read_url(a.com)", { urls: ["https://ba.com"] }, false, false],
  ["read_url(a.com)", { urls: ["not an address"] }, true, false],
  ["read_url(*)", { urls: ["https://a.com"], tool: "browser_open" }, true, false],
  ["execute_url(*)", { urls: ["https://a.com"], tool: "browser_open" }, true, true],
  ["mcp(files/read)", { server: "files", tool: "read" }, true, true],
  ["mcp(files/*)", { server: "files2", tool: "read" }, false, false],
  ["mcp(*)", { tool: "read" }, false, false],
])("%s and the call %j: denied %s, allowed %s", (rule, operation, denied, allowed) => {
  expect(blockedByZundraRules([rule], call(operation), canonical)).toBe(denied);
  expect(allowedByZundraRules([rule], call(operation), canonical)).toBe(allowed);
});
