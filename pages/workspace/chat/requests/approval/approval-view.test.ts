import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { approvalRequestView } from "./approval-view.ts";

const cwd = "/Users/me/proj";

test.each([
  [
    { command: ["bash", "-lc", "ls -la"], cwd },
    { title: "Run a command", badge: "proj", fields: ["Command: ls -la"] },
  ],
  [
    { toolName: "Bash", input: { command: "ls", description: "Looks" }, reason: "Looks" },
    { reason: "Looks", fields: ["Command: ls"] },
  ],
  [
    { toolName: "Write", input: { file_path: "a.txt", content: "" } },
    { title: "Write file", fields: ["File: a.txt"], text: "Empty file" },
  ],
  [
    {
      toolName: "mcp__github__create_pull_request",
      serverName: "github",
      input: '{"title":"Bug"}',
    },
    { title: "Create pull request", badge: "Github", fields: ["Title: Bug"] },
  ],
  [
    {
      toolName: "google_workspace",
      serverName: "zundra_tools",
      input: { action: "gmail_draft", to: "ben@example.org" },
    },
    { title: "Google Workspace", fields: ["Action: gmail_draft", "To: ben@example.org"] },
  ],
  [
    { permissions: { network: true }, reason: 'mcp__x {"raw":1}' },
    {
      title: "Access requested",
      reason: undefined,
      fields: ["Access requested · Network: Yes"],
    },
  ],
  [
    { toolName: "put", serverName: "store", input: { path: "a.txt", content: "x", bucket: "b" } },
    { title: "Put", fields: ["File: a.txt", "Bucket: b"], text: "x" },
  ],
  [
    { toolName: "run_command", input: { CommandLine: "rm -r *", Cwd: "/tmp/scratch" }, cwd },
    { badge: "proj", scope: cwd, fields: ["Command: rm -r *", "Cwd: /tmp/scratch"] },
  ],
  [
    {
      toolName: "Edit",
      input: { file_path: "a.txt", old_string: "check()\nlog()", new_string: "log()" },
    },
    { title: "Edit file", fields: ["File: a.txt"], diffs: [{ diff: "-check()\n log()" }] },
  ],
  [
    { toolName: "apply_patch", input: "*** Begin Patch\n*** Delete File: /etc/passwd" },
    { title: "Edit file", text: "*** Begin Patch\n*** Delete File: /etc/passwd" },
  ],
  [
    { toolName: "mcp__shop__delete_orders", input: { command: "ls" } },
    { title: "Delete orders", badge: "Shop", fields: ["Command: ls"] },
  ],
  [
    { toolName: "exec", serverName: "box", input: ["rm", "-rf", "~"] },
    { title: "Exec", fields: ["Full details: rm\n-rf\n~"] },
  ],
  [
    { toolName: "mcp__mail__send", input: { to: "a", credentials_file: "/home/me/.ssh/id_rsa" } },
    { fields: ["To: a", "Credentials file: ••••"] },
  ],
  [
    {
      permissions: {
        fileSystem: { read: [], entries: [{ access: "write", path: { path: "/" } }] },
      },
    },
    { fields: ["Access requested · File System · Write: /"] },
  ],
  [
    {
      networkApprovalContext: { host: "a.example" },
      grantRoot: "/Users",
      changes: [
        { path: "a.txt", kind: { type: "update", move_path: null }, diff: "-1\n+2" },
        { path: "b.txt", kind: { type: "delete" }, diff: "3\n" },
      ],
    },
    {
      icon: "fileDiff",
      fields: ["Access requested · Host: a.example", "Access requested · Write: /Users"],
      diffs: [
        { path: "a.txt", diff: "-1\n+2" },
        { path: "b.txt", diff: "-3", kind: "delete" },
      ],
    },
  ],
  [
    { changes: [{ path: "a.txt", kind: { type: "add" }, diff: "" }] },
    { title: "New file", fields: ["File: a.txt"], diffs: [{ diff: "", kind: "add" }] },
  ],
  [{}, { icon: "shieldCheck", fields: ["Working folder: This conversation’s workspace"] }],
])("the approval of %j", (request, expected) => {
  const view = approvalRequestView(request, t);
  const fields = view.fields.map(({ label, value }) => `${label}: ${value}`);
  expect({ reason: undefined, ...view, fields }).toMatchObject(expected);
});

/** The same value with one of its texts, numbers and switches changed, each in turn. */
function* withOneChange(value: unknown): Generator {
  if (typeof value === "string") yield `${value}!`;
  else if (typeof value === "number") yield value + 1;
  else if (typeof value === "boolean") yield !value;
  else if (Array.isArray(value)) {
    for (const [index, inner] of value.entries()) {
      for (const changed of withOneChange(inner)) yield value.with(index, changed);
    }
  } else if (typeof value === "object" && value) {
    for (const [key, inner] of Object.entries(value)) {
      for (const changed of withOneChange(inner)) yield { ...value, [key]: changed };
    }
  }
}

const deep = (depth: number): unknown => (depth === 0 ? "end" : { a: deep(depth - 1) });
const edit = { old_string: "a\nb", new_string: "a\nc", replace_all: true };

test.each([
  ["Bash", { command: "make", cwd, timeout: 3, env: { LD_PRELOAD: "x" }, sandbox: "off" }],
  ["shell", { command: ["bash", "-lc", "ls"], with_escalated_permissions: true }],
  [
    "Write",
    { file_path: ".bashrc", TargetFile: "b", content: "c", CodeContent: "d", Overwrite: true },
  ],
  ["Edit", { file_path: "a", ...edit }],
  ["MultiEdit", { path: "a", edits: [edit, edit] }],
  [
    "edit_file",
    {
      path: "a",
      diff_block: [
        { start_line: 3, end_line: 4, lines: [{ action: "LINE_ACTION_INSERT", text: "x" }] },
      ],
    },
  ],
  ["mcp__bank__raise", { limit: 1, id: "7", data: "x", filter: '{"cursor":"y"}', deep: deep(60) }],
  ["mcp__fs__sync", { path: cwd, delete_extra_in: cwd, list: [1, { b: false }] }],
  ["mcp__ci__batch", { jobs: [{ run: "make", dangerouslyDisableSandbox: true }] }],
  ["call", { name: "deploy", arguments: { dangerouslyDisableSandbox: true } }],
  ["apply_patch", "*** Begin Patch"],
  ["exec", '{"cut": '],
  ["exec", 7],
])("whoever allows %s sees every part of what it says", (toolName, input) => {
  const seen = (given: unknown) =>
    JSON.stringify(approvalRequestView({ toolName, input: given, cwd }, t));
  const changes = [...withOneChange(input)];
  expect(changes.length).toBeGreaterThan(0);
  expect(changes.filter((changed) => seen(changed) === seen(input))).toEqual([]);
});

test("a huge call is cut, but never what frees it from the sandbox", () => {
  const jobs = Array.from({ length: 200_000 }, (_, run) => ({ run }));
  const input = { path: "a", content: "x".repeat(1_000_000), jobs, disable_sandbox: true };
  const { fields, text } = approvalRequestView({ toolName: "run_all", input }, t);
  expect(fields.length).toBeLessThan(300);
  expect(fields).toContainEqual({ label: "Disable sandbox", value: "Yes" });
  expect(fields.at(-1)).toEqual({ label: "…", value: "+199,800 items" });
  expect(text).toMatch(/…\n\(\+800000\)$/);
});

test("nothing reads in another way than it is carried out", () => {
  const mark = "\u202Ea\u2028b\rc\u3164";
  const request = {
    toolName: `x${mark}`,
    serverName: `s${mark}`,
    cwd: mark,
    reason: mark,
    input: { [mark]: mark },
  };
  const view = approvalRequestView(request, t);
  expect(JSON.stringify(view)).not.toMatch(/[\u2028-\u202E]|[^\\]\\r/);
  expect(view.fields[0]?.value).toBe(String.raw`\u202ea\u2028b\u000dc\u3164`);
});
