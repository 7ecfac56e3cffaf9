import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { expect, test } from "vitest";
import { isRealText, holdsImage } from "./dropped-files.ts";
import { attachmentCategory, sizeText } from "../../../facts/artifacts/attachment-kinds.ts";
import { attachmentSummary } from "./attachment-summary.ts";

const file = (name: string, size = 0) =>
  ({ id: "1", name, path: `/p/${name}`, kind: "file", size }) as ChatAttachment;
const rows = { lines: [], count: 12, unit: "rows" } as const;

test.each([
  ["report.csv", "sheet"],
  ["notes.txt", "doc"],
  ["build.log", "text"],
  ["README.md", "text"],
  ["photos.tar.gz", "archive"],
  ["drawing.svg", "code"],
  ["Makefile", "code"],
])("%s is known as %s", (name, category) => {
  expect(attachmentCategory(file(name))).toBe(category);
});

test("a file is told in one line, in words that the language has", () => {
  const table = file("report.csv", 2048);
  expect(attachmentSummary(table, rows, "en")).toBe("CSV · 12 rows");
  expect(attachmentSummary(table, rows, "zh-CN")).toBe("CSV · 12 行");
  expect(attachmentSummary(table, rows, "de")).toBe("CSV · 2 KB");
  expect(attachmentSummary(file("page.template", 10), undefined, "en")).toBe("Code");
  expect([0, 900, 1300, 1_048_576, 2_621_440].map(sizeText)).toEqual([
    "",
    "900 B",
    "1 KB",
    "1 MB",
    "2.5 MB",
  ]);
});

test("beside a copied picture an address says nothing of its own", () => {
  expect(["", "https://example.org/a.png", "data:image/png;base64,AA"].some(isRealText)).toBe(
    false,
  );
  expect(["Look", "https://example.org/a and more"].every(isRealText)).toBe(true);
  expect(holdsImage('<p><IMG alt="" src="a.png"></p>')).toBe(true);
  expect(holdsImage("<p>img src=</p>")).toBe(false);
});
