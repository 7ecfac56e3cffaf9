import { expect, test } from "vitest";
import { toolIconName } from "./tool-icons.ts";
import { toolKindOf } from "./tool-kinds.ts";

test.each([
  ["browser_open", "link"],
  ["browser_handover", "question"],
  ["WebSearch", "search"],
  ["search-web", "search"],
  ["my_skill_runner", "skill"],
  ["task_output", "delegate"],
  ["command_status", "status"],
  ["mcp__git__status", "git"],
  ["Edit", "write"],
  ["credit", "tool"],
  ["searchGitHub", "tool"],
])("%s is of the kind %s", (name, kind) => {
  expect(toolKindOf(name)).toBe(kind);
});

test.each([
  ["rotate_keys", "", "plug"],
  ["rotate", "Issue a new API key", "shieldCheck"],
  ["list_tables", "", "layers"],
])("the icon of %s", (name, description, icon) => {
  expect(toolIconName(name, description)).toBe(icon);
});
