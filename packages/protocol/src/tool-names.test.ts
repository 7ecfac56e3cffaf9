import { expect, it } from "vitest";
import { bareToolName } from "./tool-names.ts";

it.each([
  ["mcp__zundra_tools__web_search", "web_search"],
  ["mcp_zundra_media_web_search", "web_search"],
  ["mcp__zundra_tools_web_search", "web_search"],
  ["mcp__github__web_search", "mcp__github__web_search"],
  ["MCP__zundra_tools__web_search", "MCP__zundra_tools__web_search"],
  ["mcp__zundra_tools__", "mcp__zundra_tools__"],
])("%s is the tool %s", (name, expected) => {
  expect(bareToolName(name)).toBe(expected);
});
