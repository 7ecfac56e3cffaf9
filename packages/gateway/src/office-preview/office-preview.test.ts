import { expect, test } from "vitest";
import { officeArchive, type OfficeMember } from "../../../../tests/doubles/office-archive.ts";
import { workTime } from "../../../../tests/work-time.ts";
import type { Unpacker } from "./archive.ts";
import { formatCellNumber } from "./cell-number.ts";
import { documentWithNotes } from "./document.ts";
import { readOfficeFile } from "./index.ts";
import { readOpenText } from "./open-document.ts";
import { spreadsheetText } from "./spreadsheet-text.ts";
import { attributeOf, elementsOf } from "./xml-text.ts";

// The readers need nothing of Node; only these tests do.
const { createInflateRaw, inflateRawSync } = process.getBuiltinModule("node:zlib");
const { Readable } = process.getBuiltinModule("node:stream");

const unpacker: Unpacker = {
  inflate: (data, size) => inflateRawSync(data, { maxOutputLength: Math.max(1, size) }),
  inflateInPieces: (data) => Readable.from([data]).compose(createInflateRaw()),
};

test("a workbook shows its cells as a spreadsheet does", async () => {
  const sheet = `<sheetData>
    <row r="1"><c r="A1" t="s"><v>0</v></c><c t="s"><v>1</v></c><c r="C1" t="inlineStr"><is><t>A &amp; B, "x"</t></is></c></row>
    <row r="9"><c r="A9" s="1"><v>45000</v></c><c t="b"><v>1</v></c><c s="2"><v>1234.5</v></c></row>
  </sheetData>`;
  const styles = `<numFmts><numFmt numFmtId="170" formatCode="[$€-407] #,##0.00"/></numFmts>
    <cellXfs><xf numFmtId="0"/><xf numFmtId="14"/><xf numFmtId="170"/></cellXfs>`;
  const strings = `<si><t>東京</t><rPh><t>トウキョウ</t></rPh></si><si><t/></si>`;
  const file = officeArchive([
    { name: "xl/sharedStrings.xml", text: `<sst>${strings}</sst>` },
    { name: "xl/styles.xml", text: styles },
    { name: "xl/worksheets/sheet1.xml", text: sheet },
  ]);
  expect(await readOfficeFile(file, ".xlsx", unpacker)).toEqual({
    sheets: [
      {
        name: "Sheet 1",
        headers: ["東京", "Column 2", 'A & B, "x"'],
        rows: [["2023-03-15", "TRUE", "€1,234.50"]],
      },
    ],
    content: '東京,Column 2,"A & B, ""x"""\n2023-03-15,TRUE,"€1,234.50"',
  });
});

test("a long workbook is unpacked only as far as it is shown", async () => {
  const rows = Array.from(
    { length: 1500 },
    (_, row) => `<row><c t="s"><v>${row}</v></c><c><v>${row}</v></c></row>`,
  );
  const words = rows.map((_row, row) => `<si><t>word ${row}</t></si>`);
  // More than anybody unpacks, and no workbook any more.
  const rest = "<".repeat(17 * 1024 * 1024);
  const file = officeArchive([
    { name: "xl/worksheets/sheet1.xml", text: rows.join("") + rest },
    { name: "xl/sharedStrings.xml", text: words.join("") + rest },
  ]);
  const preview = await readOfficeFile(file, ".xlsx", unpacker);
  const [sheet] = "sheets" in preview ? preview.sheets : [];
  expect(sheet?.truncated).toBe(true);
  expect(sheet?.rows).toHaveLength(999);
  expect(sheet?.rows.at(-1)).toEqual(["word 999", "999"]);
  expect(preview.content.split("\n")).toHaveLength(501);
});

const run = (text: string, marks = "") => `<w:r><w:rPr>${marks}</w:rPr><w:t>${text}</w:t></w:r>`;
const shape = (type: string, words: string) =>
  `<p:sp><p:nvPr><p:ph type="${type}"/></p:nvPr><a:p><a:r><a:t>${words}</a:t></a:r></a:p></p:sp>`;

test("a document reads as Markdown, a presentation as slides", async () => {
  const inner = `<w:tbl><w:tr><w:tc><w:p>${run("2")}</w:p></w:tc></w:tr></w:tbl>`;
  const document = `<w:body>
    <w:p><w:pPr><w:pStyle w:val="berschrift2"/></w:pPr>${run("Plan")}</w:p>
    <w:p><w:pPr><w:numPr/></w:pPr>${run("very", "<w:b/><w:i/>")}${run(" soon")}</w:p>
    <w:p>${run("Hel", "<w:b/>")}${run("lo ", "<w:b/>")}${run("world")}<w:r><w:t>Name:</w:t><w:tab/><w:t>Ann</w:t></w:r></w:p>
    <w:tbl><w:tr><w:tc><w:p>${run("a|b")}</w:p></w:tc></w:tr><w:tr><w:tc><w:p>${run("1")}</w:p>${inner}</w:tc></w:tr></w:tbl>
  </w:body>`;
  const text = officeArchive([
    { name: "word/document.xml", text: document },
    {
      name: "word/styles.xml",
      text: '<w:style w:styleId="berschrift2"><w:name w:val="heading 2"/></w:style>',
    },
  ]);
  expect(await readOfficeFile(text, ".docx", unpacker)).toEqual({
    content:
      "## Plan\n\n- ***very*** soon\n\n**Hello** worldName:\tAnn\n\n| a\\|b |\n| --- |\n| 1 2 |",
  });
  const slides = officeArchive([
    { name: "ppt/presentation.xml", text: '<p:sldId id="9" r:id="b"/><p:sldId id="8" r:id="a"/>' },
    {
      name: "ppt/_rels/presentation.xml.rels",
      text: '<Relationship Id="a" Target="slides/slide2.xml"/><Relationship Id="b" Target="/ppt/slides/slide10.xml"/>',
    },
    { name: "ppt/slides/slide2.xml", text: shape("body", "Only a point") },
    { name: "ppt/slides/slide10.xml", text: shape("title", "Hello") + shape("body", "One") },
    {
      name: "ppt/notesSlides/notesSlide1.xml",
      text: shape("body", "Smile") + shape("sldNum", "7"),
    },
    {
      name: "ppt/slides/_rels/slide2.xml.rels",
      text: '<Relationship Target="../notesSlides/notesSlide1.xml"/>',
    },
  ]);
  expect(await readOfficeFile(slides, ".pptx", unpacker)).toMatchObject({
    slides: [
      { title: "Hello", bullets: ["One"] },
      { title: "Only a point", notes: "Smile" },
    ],
    content: "## 1. Hello\n- One\n\n## 2. Only a point\n\n> Smile",
  });
});

const chart = `<c:chart><c:title><a:p><a:r><a:t>Tides</a:t></a:r></a:p></c:title><c:plotArea><c:ser>
  <c:tx><c:strCache><c:pt idx="0"><c:v>Height</c:v></c:pt></c:strCache></c:tx>
  <c:cat><c:pt idx="0"><c:v>Mon</c:v></c:pt><c:pt idx="1"><c:v>Tue</c:v></c:pt></c:cat>
  <c:val><c:formatCode>0%</c:formatCode><c:pt idx="0"><c:v>0.5</c:v></c:pt><c:pt idx="1"><c:v>0.75</c:v></c:pt></c:val>
  </c:ser><c:valAx><c:title><a:p><a:r><a:t>Axis</a:t></a:r></a:p></c:title></c:valAx></c:plotArea></c:chart>`;

test("charts and diagrams show the words and figures that they are drawn from", async () => {
  const relations =
    '<Relationship Id="c" Target="../charts/chart1.xml"/><Relationship Id="d" Target="../diagrams/data1.xml"/>';
  const drawn = '<c:chart r:id="c"/><dgm:relIds r:dm="d"/>';
  const words = "<dgm:pt><a:p><a:r><a:t>Ebb</a:t></a:r></a:p></dgm:pt>";
  const parts = (folder: string) => [
    { name: `${folder}/charts/chart1.xml`, text: chart },
    { name: `${folder}/diagrams/data1.xml`, text: words },
  ];
  const slides = officeArchive([
    { name: "ppt/slides/slide1.xml", text: shape("title", "Sea") + drawn },
    { name: "ppt/slides/_rels/slide1.xml.rels", text: relations },
    ...parts("ppt"),
  ]);
  const headers = ["Tides", "Height"];
  const rows = [
    ["Mon", "50%"],
    ["Tue", "75%"],
  ];
  expect(await readOfficeFile(slides, ".pptx", unpacker)).toMatchObject({
    slides: [{ bullets: ["Ebb"], tables: [{ headers, rows }] }],
  });
  const text = officeArchive([
    { name: "word/document.xml", text: `<w:p>${run("See:")}<w:r>${drawn}</w:r></w:p>` },
    { name: "word/_rels/document.xml.rels", text: relations.replaceAll("../", "") },
    ...parts("word"),
  ]);
  expect((await readOfficeFile(text, ".docx", unpacker)).content).toBe(
    "See:\n\n- Ebb\n\n| Tides | Height |\n| --- | --- |\n| Mon | 50% |\n| Tue | 75% |",
  );
});

test("a document's own signs mark nothing, and its notes stand below it", async () => {
  const lines = ["# 1", "*a* 2 * 3", "C:\\dir"];
  const reference = '<w:r><w:footnoteReference w:id="7"/></w:r>';
  const file = officeArchive([
    {
      name: "word/document.xml",
      text: lines.map((line) => `<w:p>${run(line)}${reference}</w:p>`).join(""),
    },
    {
      name: "word/footnotes.xml",
      text: `<w:footnote w:id="7"><w:p>${run("Low.")}</w:p></w:footnote>`,
    },
  ]);
  expect((await readOfficeFile(file, ".docx", unpacker)).content.split("\n\n")).toEqual([
    "\\# 1¹",
    "\\*a\\* 2 * 3¹",
    "C:\\dir¹",
    "***",
    "1. Low.",
  ]);
});

test("a paragraph goes on behind its notes and boxes", () => {
  const box = "<w:txbxContent><w:p><w:r><w:t>In the box.</w:t></w:r></w:p></w:txbxContent>";
  const word = new Map([
    [
      "word/document.xml",
      `<w:p><w:r><mc:Choice>${box}</mc:Choice><mc:Fallback>${box}</mc:Fallback></w:r>${run("Beside it.")}</w:p>`,
    ],
    ["word/footnotes.xml", `<w:footnote><w:p>${run("At the foot.")}</w:p></w:footnote>`],
  ]);
  expect(documentWithNotes(word)).toBe(
    "Beside it.\n\nIn the box.\n\n## Footnotes\n\n- At the foot.",
  );
  const note =
    "<text:note><text:note-body><text:p>At the foot.</text:p></text:note-body></text:note>";
  const open = new Map([["content.xml", `<text:p>Before${note} and after.</text:p>`]]);
  expect(readOpenText(open)).toBe("Before and after.\n\nAt the foot.");
});

test.each<[string, readonly OfficeMember[]]>([
  ["a name that comes twice", [1, 2].map(() => ({ name: "word/document.xml", text: "" }))],
  ["more than it says", [{ name: "word/document.xml", text: "x".repeat(9999), size: 10 }]],
  ["more than anybody could read", [{ name: "a.xml", text: "", size: 17 * 1024 * 1024 }]],
])("an archive with %s is refused", async (_what, members) => {
  await expect(readOfficeFile(officeArchive(members), ".docx", unpacker)).rejects.toThrow(
    /Office|larger than/,
  );
});

test.each([
  ["0.25", 9, undefined, "25%"],
  ["0.125", 0, "0.0%", "12.5%"],
  ["0.39583333", 20, undefined, "09:30"],
  ["0.39583333", 168, "hh:mm:ss\\ AM/PM", "09:30:00"],
  ["45000.5", 169, "yyyy\\-mm\\-dd hh:mm", "2023-03-15 12:00"],
  ["45000", 0, "[$-409]d mmm yyyy", "2023-03-15"],
  ["-5", 5, undefined, "$-5"],
  ["1234", 4, undefined, "1,234.00"],
  ["3.14159", 2, undefined, "3.1416"],
  ["6.8000000000000005E-4", 2, undefined, "0.00068"],
  ["-0.56799999999999995", 0, undefined, "-0.568"],
  ["0.00001234", 0, "0.000", "0.00001234"],
  ["abc", 9, undefined, "abc"],
])("%s under format %s %s shows as %s", (text, id, code, shown) => {
  expect(formatCellNumber(text, id, code)).toBe(shown);
});

test("a megabyte of unclosed marks takes no time", () => {
  const started = workTime();
  for (const text of ["<p>", "<p", "</p"]) {
    expect([...elementsOf(text.repeat(400_000), "p", "r")]).toEqual([]);
  }
  expect(attributeOf("a".repeat(400_000), "r")).toBeUndefined();
  const brackets = `<text:p>${"<".repeat(400_000)}</text:p>`;
  expect(readOpenText(new Map([["content.xml", brackets]]))).toHaveLength(400_000);
  expect(workTime() - started).toBeLessThan(2000);
});

const cell = (reference: string, value: string | number, more = "") =>
  `<c r="${reference}" ${typeof value === "string" ? 't="str"' : more}>` +
  `${typeof value === "number" ? "" : more}<v>${value}</v></c>`;
const workbook = new Map([
  ["xl/workbook.xml", '<sheets><sheet name="Birds"/><sheet name="Q1 \'25"/></sheets>'],
  [
    "xl/styles.xml",
    `<numFmt numFmtId="170" formatCode="yyyy\\-mm\\-dd hh:mm"/><numFmt numFmtId="171" formatCode="[h]:mm"/>
     <cellXfs><xf/><xf numFmtId="4"/><xf numFmtId="10"/><xf numFmtId="170"/><xf numFmtId="171"/></cellXfs>`,
  ],
  [
    "xl/worksheets/sheet1.xml",
    `<row r="1">${cell("A1", "Pairs")}${cell("C1", 1234.5678, 's="1"')}${cell("D1", 0.5, 's="2"')}</row>
     <row r="10">${cell("A10", "Two\nlines")}${cell("B10", "5", '<f t="shared" si="0">A1+1</f>')}</row>
     <row r="11">${cell("A11", 18264.25, 's="3"')}${cell("B11", "6", '<f t="shared" si="0"/>')}${cell("C11", 1.50001, 's="4"')}</row>`,
  ],
  ["xl/worksheets/sheet2.xml", `<row r="3">${cell("B3", 7)}</row>`],
]);
const openDocument = new Map([
  [
    "content.xml",
    `<table:table table:name="Birds"><table:table-row table:number-rows-repeated="8"><table:table-cell/></table:table-row>
     <table:table-row><table:table-cell office:value="1.2345"><office:annotation><text:p>Sure?</text:p></office:annotation><text:p>1.23</text:p></table:table-cell>
     <table:table-cell table:formula="of:=2+2"><text:p>4</text:p></table:table-cell>
     <table:table-cell table:number-columns-repeated="16000"/></table:table-row></table:table>`,
  ],
]);
const first = [
  "## Birds",
  "\tA\tB\tC\tD",
  "1\tPairs\t\t1234.5678\t50%",
  "10\tTwo\\nlines\t5 (=A1+1)",
  "11\t1950-01-01 06:00:00\t6 (as in B10)\t36:00:00.864",
].join("\n");
const second = "## Q1 '25\n\tA\tB\n3\t\t7";

test.each([
  [workbook, undefined, `${first}\n\n${second}`],
  [workbook, "q1 '25", second],
  [workbook, "'Q1 ''25'!B3:A1", second],
  [workbook, "$A$10", "## Birds\n\tA\n10\tTwo\\nlines"],
  [workbook, "Birds!A3:D9", "## Birds\n[Nothing stands in these cells.]"],
  [openDocument, undefined, "## Birds\n\tA\tB\n9\t1.2345\t4 (=2+2)"],
])("agents get cells exactly and where they stand", (archive, range, text) => {
  expect(spreadsheetText(archive, range, 10_000)).toEqual({ text, truncated: false });
});

test("what is left out of a long sheet is named, and can be read with the range that stands there", () => {
  const rows = Array.from({ length: 5_000 }, (_, index) => {
    return `<row r="${index + 1}">${cell(`A${index + 1}`, index)}</row>`;
  });
  const archive = new Map([["xl/worksheets/sheet1.xml", rows.join("")]]);
  const found: number[] = [];
  let range: string | undefined;
  do {
    const { text, truncated } = spreadsheetText(archive, range, 30_000);
    found.push(...Array.from(text.matchAll(/^\d+\t(\d+)$/gm), ([, value]) => Number(value)));
    range = /Read on with the range (.+)\.\]$/.exec(text)?.[1];
    expect(truncated).toBe(range !== undefined);
  } while (range);
  expect(found).toEqual(rows.map((_, index) => index));
});

test.each(["?", "Plants!A1", "Plants"])(
  "the range %s is none, and the sheets are told",
  (range) => {
    expect(() => spreadsheetText(workbook, range, 100)).toThrow("The sheets are: Birds, Q1 '25.");
  },
);
