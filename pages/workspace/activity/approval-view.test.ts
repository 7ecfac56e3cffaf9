import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { approvalRequestView } from "./approval-view.ts";

const cwd = "/Users/me/proj";
const nested = (depth: number): unknown => (depth === 0 ? "end" : { a: nested(depth - 1) });

test.each([
  [
    { command: ["bash", "-lc", "ls -la"], cwd },
    { title: "Run a command", badge: "proj", fields: ["Command: ls -la"] },
  ],
  [
    { toolName: "Write", input: { file_path: "a.txt", content: "" } },
    { title: "Updated a file", fields: ["File: a.txt"], text: "Empty file" },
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
    { permissions: { network: true }, reason: 'mcp__x {"raw":1}' },
    {
      title: "Access requested",
      summary: "Review the details before continuing.",
      fields: ["Access requested · Network: Yes"],
    },
  ],
  [
    { toolName: "mcp__ssh__exec", command: "make", input: { command: "make", host: "prod" }, cwd },
    { title: "Run a command", fields: ["Command: make", "Host: prod"] },
  ],
  [
    { toolName: "put", serverName: "store", input: { path: "a.txt", content: "x", bucket: "b" } },
    { title: "Put", fields: ["File: a.txt", "Bucket: b"], text: "x" },
  ],
  [
    { toolName: "run_command", input: { CommandLine: "rm -r *", Cwd: "/Users/me" }, cwd },
    { badge: "me", scope: "/Users/me", fields: ["Command: rm -r *"] },
  ],
  [
    { toolName: "Edit", input: { file_path: "a.txt", old_string: "all", new_string: "" } },
    { fields: ["File: a.txt"], text: "-all" },
  ],
  [
    { toolName: "post", serverName: "web", input: { id: 7, data: "\u202Ex", a: nested(9) } },
    { fields: ["Id: 7", "Data: \\u202ex", expect.stringMatching(/^A · A.*: end$/)] },
  ],
  [
    { permissions: { fileSystem: { entries: [{ access: "write", path: { path: "/" } }] } } },
    { fields: ["Access requested · File System · Write: /"] },
  ],
  [
    {
      networkApprovalContext: { host: "a.example" },
      grantRoot: "/Users",
      changes: { "a.txt": {} },
    },
    {
      icon: "fileDiff",
      fields: [
        "File: a.txt",
        "Access requested · Host: a.example",
        "Access requested · Write: /Users",
      ],
    },
  ],
  [{}, { icon: "shieldCheck", fields: ["Working folder: This conversation’s workspace"] }],
])("the approval of %j", (request, expected) => {
  const view = approvalRequestView(request, t);
  const fields = view.fields.map(({ label, value }) => `${label}: ${value}`);
  expect({ ...view, fields }).toMatchObject(expected);
});

const unsandboxed = { dangerouslyDisableSandbox: true };

test.each([
  ["a command", { toolName: "Bash", command: "make", input: { command: "make", ...unsandboxed } }],
  ["a file", { toolName: "Write", input: { path: "a.txt", dangerously_disable_sandbox: "true" } }],
  ["another tool", { toolName: "deploy", input: unsandboxed }],
  ["a wrapped call", { toolName: "call", input: { name: "deploy", arguments: unsandboxed } }],
  ["the request itself", { command: "make", ...unsandboxed }],
])("whoever allows %s sees that it would run outside the sandbox", (_, request) => {
  const { fields } = approvalRequestView(request, t);
  expect(fields).toContainEqual({ label: expect.stringMatching(/sandbox/i), value: "Yes" });
  const safe = JSON.parse(JSON.stringify(request).replace(/"true"|true/g, "false"));
  expect(JSON.stringify(approvalRequestView(safe, t))).not.toMatch(/sandbox/i);
});
