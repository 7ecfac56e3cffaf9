import { expect, test } from "vitest";
import { titleSnippet } from "./title-snippet.ts";

test("a title made from a message holds no key", () => {
  const key = `AIza${"x".repeat(35)}`;
  expect(titleSnippet(` Why does ${key} fail with sk-${"y".repeat(20)}? `, 60)).toBe(
    "Why does [key] fail with [key]?",
  );
  expect(titleSnippet("A task-management app", 60)).toBe("A task-management app");
  expect(titleSnippet("ab😀", 3)).toBe("ab");
});
