import { expect, test } from "vitest";
import { checkClaudeReadOnlyTool, checkZundraReadOnlyTool } from "./read-only-guard.ts";

const schedules =
  "Read-only mode is active: only listing existing schedules is permitted during planning or review.";

/** Each row ends with the beginning of the refusal; without one the tool is allowed. */
test.each<
  [name: string, kind: string | undefined, input: Record<string, unknown>, reason?: string]
>([
  [" view_file ", undefined, {}],
  ["anything", "read", {}, "Tool anything is disabled in read-only mode."],
  ["", "read", {}, "Unknown tool is disabled"],
  ["exit_plan_mode", "read", {}, "Present your plan directly"],
  ["anything", "delete", {}, "Read-only mode is active: do not create"],
  ["OverwriteFile", "read", {}, "Read-only mode is active: do not create"],
  ["invoke_subagent", undefined, { TypeName: "research " }],
  ["invoke_subagent", undefined, { typeName: "coder" }, "Only the read-only `research` subagent"],
  ["run_command", undefined, { CommandLine: "git status" }],
  ["shell", "execute", { command: "git status; make" }, "Read-only mode is active: only read-only"],
  ["mcp__zundra_tools__read_document", undefined, {}],
  ["mcp__zundra_tools__constructor", undefined, {}, "Tool constructor is disabled"],
  ["mcp_zundra_media_edit_image", undefined, {}, "Read-only mode is active: do not create"],
  [
    "mcp_zundra_media_generate_image",
    undefined,
    {},
    "Tool generate_image is disabled during read-only",
  ],
  ["mcp__zundra_tools__schedule_task", undefined, { Arguments: { action: "list" } }],
  ["mcp__zundra_tools__schedule_task", undefined, { Arguments: "{}", action: "list" }, schedules],
  ["mcp__zundra_tools_x__send", undefined, {}, "Tool mcp__zundra_tools_x__send is disabled"],
  ["mcp__files__read", undefined, {}, "Tool mcp__files__read is disabled in read-only mode."],
])("a planning engine that calls %j (%s) with %j", (name, kind, input, reason) => {
  const check = checkZundraReadOnlyTool(name, kind, input);
  expect(check.allowed).toBe(reason === undefined);
  expect(check.reason?.slice(0, reason?.length)).toBe(reason);
});

test.each<[name: string, input: Record<string, unknown>, reason?: string]>([
  ["Read", {}],
  ["Bash", { command: "git diff | head -20" }],
  ["Bash", { command: "git diff --output=x" }, "Read-only mode is active: mutating shell commands"],
  ["Task", { subagent_type: "Explore" }],
  ["Agent", { subagent_type: "general" }, "Only read-only Explore subagents"],
  ["ExitPlanMode", {}, "Write your structured plan directly"],
  ["mcp__zundra_tools__google_workspace", { action: "drive_read" }],
  [
    "mcp__zundra_tools__google_workspace",
    { action: "create_doc" },
    "Tool google_workspace is disabled",
  ],
  ["mcp__zundra_tools__computer_act", {}, "Tool computer_act is disabled in read-only mode."],
  ["mcp__zundra_tools__browser_act", {}, "Tool browser_act is disabled in read-only mode."],
  ["mcp__zundra_media__schedule_task", { action: "create" }, schedules],
  ["mcp__zundra_tools__x__send", {}, "Tool mcp__zundra_tools__x__send is disabled"],
  ["mcp_zundra_tools_read_document", {}, "Tool mcp_zundra_tools_read_document is disabled"],
  ["PowerShell", { command: "ls" }, "Tool PowerShell is disabled in read-only mode."],
])("a planning Claude that calls %s with %j", (name, input, reason) => {
  const check = checkClaudeReadOnlyTool(name, input);
  expect(check.allowed).toBe(reason === undefined);
  expect(check.reason?.slice(0, reason?.length)).toBe(reason);
});

test("a question is allowed and still has to reach the user", () => {
  expect(checkClaudeReadOnlyTool("AskUserQuestion", {})).toEqual({
    allowed: true,
    isQuestion: true,
  });
});
