import { expect, test } from "vitest";
import { parseToolCall, splitToolName, toolDisplayName, truncateText } from "./tool-call.ts";

test.each([
  [
    { name: "MCP_zundra_tools__web_search", arguments: ' {"query":"x"}' },
    { rawName: "web_search", rawServer: "zundra_tools", args: { query: "x" } },
  ],
  [
    {
      tool: "functions.call_mcp_tool",
      arguments: { ServerName: "files", ToolName: "read_file", Arguments: '{"path":"a"}' },
    },
    { rawName: "read_file", rawServer: "files", args: { path: "a" } },
  ],
  [
    { tool: "call", server: "s", input: { name: "call", arguments: { name: "other" } } },
    { rawName: "call", rawServer: "s", args: { name: "other" } },
  ],
  [
    { tool: "call", arguments: "[1,2]" },
    { rawName: "call", rawServer: "", args: {} },
  ],
  [
    { tool: "x", namespace: 7 as never },
    { rawName: "x", rawServer: "", args: {} },
  ],
  [
    { tool: "x", arguments: '{"cut":' },
    { rawName: "x", rawServer: "", args: {} },
  ],
])("the call %j", (item, parsed) => {
  expect(parseToolCall(item)).toEqual(parsed);
});

test("a tool's server ends at the first double underscore", () => {
  expect(splitToolName("mcp__github_enterprise__list_issues")).toEqual({
    server: "github_enterprise",
    tool: "list_issues",
  });
  expect(toolDisplayName("mcp__github__create_pull_request")).toBe("Create pull request");
  expect(toolDisplayName("functions.readFile")).toBe("Read File");
});

test("a shortened text has no half characters and no line breaks", () => {
  expect(truncateText("a".repeat(200))).toBe(`${"a".repeat(95)}…`);
  expect(truncateText(" a \n\n b ")).toBe("a b");
  expect(truncateText("ab😀😀", 4)).toBe("ab…");
});
