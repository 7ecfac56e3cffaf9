import { expect, test } from "vitest";
import { htmlDocumentTitle } from "./document-title.ts";

test.each([
  ["<title lang='en'> Sales &amp;\n costs </title>", "Sales & costs"],
  ["<title>Vite App</title>", undefined],
  ["<title>Report.html</title>", undefined],
  [`<title>${"a".repeat(81)}</title>`, undefined],
  ["<title>Cut", undefined],
])("the title of %j", (html, title) => {
  expect(htmlDocumentTitle(html, "report.html")).toBe(title);
});
