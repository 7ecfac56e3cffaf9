import { expect, test } from "vitest";
import { skillReadReference } from "./skill-read.ts";

test.each([
  ["/p/skills/zundra-web-pages-0123456789ab/SKILL.md", "", "web-pages"],
  [`/p/skills/zundra-account-${"a".repeat(40)}/x/y.md`, '1: ---\n2: name: "Mail" # mine', "Mail"],
  ["/p/notes/SKILL.md", "", undefined],
])("the skill of %s", (path, result, name) => {
  expect(skillReadReference({ tool: "Read", arguments: { path }, result })?.name).toBe(name);
});
