import { expect, test } from "vitest";
import { deliveredFiles, withoutLocalLinks } from "./search-documents.ts";

test("of a link to a file only its words are read, whatever stands in its address", () => {
  expect(withoutLocalLinks("The [plan](sandbox:/a/Plan%20(1).pdf), [b](https://b.example)")).toBe(
    "The plan, [b](https://b.example)",
  );
});

test("a long text of links that never end takes no longer than any other", () => {
  const text = "[a](sandbox:/a.".repeat(70_000);
  expect(withoutLocalLinks(text)).toBe(text);
  expect(deliveredFiles(text)).toEqual([]);
});

test("a delivered file is found, whatever follows it in the address", () => {
  const links = ["report%20final.xlsx?x=1", "plan.pdf#page=2", 'notes.md "Notes"', "a.txt"];
  const text = links.map((link) => `[file](sandbox:/mnt/data/${link})`).join(" ");
  expect(deliveredFiles(text)).toEqual(["report final.xlsx", "plan.pdf", "notes.md"]);
});
