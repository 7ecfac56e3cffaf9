import { expect, test } from "vitest";
import { compareVersions } from "@zundra/protocol/versions";
import { versionOf } from "./versions.ts";

test.each([
  ["codex-cli 0.166.0\n", "0.166.0"],
  ["2.0.14 (Claude Code)", "2.0.14"],
  ["v1.2.3-beta.1+build.5", "1.2.3-beta.1"],
  ["1.2.3\n4.5.6", null],
  ["1.2.3; rm -rf /", null],
  [{ version: "1.2.3" }, null],
])("a tool that tells %j has version %j", (told, version) => {
  expect(versionOf(told)).toBe(version);
});

test("versions are in the order in which they were released", () => {
  const inOrder = [
    "0.9.10",
    "1.2.3-1",
    "1.2.3-alpha",
    "1.2.3-beta.2",
    "1.2.3-beta.10",
    "1.2.3",
    "1.10.0",
  ];
  expect(inOrder.toReversed().toSorted(compareVersions)).toEqual(inOrder);
});
