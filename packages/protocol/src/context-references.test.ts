import { expect, it } from "vitest";
import { validateContextReference } from "./context-references.ts";

it("keeps what a reference may hold", () => {
  const reference = { kind: "file", token: "@a", sourceId: "", startLine: 2, endLine: 2, other: 1 };
  expect(validateContextReference(reference)).toEqual({
    kind: "file",
    token: "@a",
    startLine: 2,
    endLine: 2,
  });
});

it.each([
  [null, "Invalid context reference."],
  [{ kind: "page", token: "@a" }, "Invalid context reference."],
  [{ kind: "file", token: "a" }, "Invalid context reference."],
  [{ kind: "file", token: "@a\0" }, "Invalid context reference."],
  [{ kind: "file", token: `@${"a".repeat(8192)}` }, "Invalid context reference."],
  [{ kind: "file", token: "@a", sourceId: 1 }, "Invalid context source."],
  [{ kind: "file", token: "@a", endLine: 2 }, "Invalid file line range."],
  [{ kind: "file", token: "@a", startLine: 1 }, "Invalid file line range."],
  [{ kind: "file", token: "@a", startLine: 3, endLine: 2 }, "Invalid file line range."],
  [{ kind: "file", token: "@a", startLine: 1, endLine: 1_000_001 }, "Invalid file line range."],
])("refuses %j", (value, message) => {
  expect(() => validateContextReference(value)).toThrow(message);
});
