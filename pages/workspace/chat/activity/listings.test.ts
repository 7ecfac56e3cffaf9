import { expect, test } from "vitest";
import { directoryListingOf } from "./listings.ts";

test("folders come first in a listing, without those of the program", () => {
  const results = [{ path: "skills", is_directory: true }, "b/", "a.txt", { name: "10" }, "c/"];
  const item = { tool: "ls", arguments: { results }, internalSkillsDirectory: true };
  expect(directoryListingOf(item).entries.map(({ name }) => name)).toEqual([
    "b",
    "c",
    "10",
    "a.txt",
  ]);
});
