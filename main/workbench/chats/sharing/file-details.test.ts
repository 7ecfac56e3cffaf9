import { inflateRawSync } from "node:zlib";
import { readZipArchive } from "@zundra/gateway/office-preview/archive";
import { privatePlaces, publicShareText, stripPrivateSharePaths } from "@zundra/protocol/sharing";
import { expect, test } from "vitest";
import { officeArchive } from "../../../../tests/doubles/office-archive.ts";
import { cannotClean, needsReview } from "./cleaning.ts";
import { withoutFileDetails } from "./file-details.ts";

const places = privatePlaces({ home: "/home/ada" });

function clean(bytes: Buffer, redact = false): Promise<Buffer> {
  const withoutSecrets = redact ? publicShareText : stripPrivateSharePaths;
  const cleanText = (text: string) => withoutSecrets(text, places);
  return withoutFileDetails(bytes, { clean: cleanText, cleanCode: cleanText, redact });
}

const key = "AIzaSyD-1234567890abcdefghijklmnopqrs";
const officeFile = (parts: Record<string, string>) =>
  officeArchive(Object.entries(parts).map(([name, text]) => ({ name, text })));
const textsOf = async (bytes: Buffer) =>
  Object.fromEntries(await readZipArchive(bytes, async (data) => inflateRawSync(data)));

const types = "[Content_Types].xml";
const relation = (type: string, target: string, mode = "") =>
  `<Relationship Id="r1" Type="http://x/${type}" Target="${target}"${mode && ` TargetMode="${mode}"`}/>`;

test.each([
  [
    "a document",
    {
      [types]:
        '<Types><Override PartName="/docProps/core.xml"/><Override PartName="/w/a.xml"/></Types>',
      "_rels/.rels": `<R>${relation("core-properties", "docProps/core.xml")}</R>`,
      "docProps/core.xml": "<dc:creator>Ada</dc:creator>",
      "w/_rels/s.xml.rels": `<R>${relation("attachedTemplate", "file:///C:\\Users\\Ada\\a.dotx", "External")}</R>`,
      "w/a.xml": `<w:p><w:ins w:author="Ada" w:initials="A"><w:t>In /home/ad</w:t></w:ins><w:t>a/x.md</w:t></w:p>`,
    },
    {
      [types]: '<Types><Override PartName="/w/a.xml"/></Types>',
      "_rels/.rels": "<R></R>",
      "w/_rels/s.xml.rels": `<R>${relation("attachedTemplate", "a.dotx", "External")}</R>`,
      "w/a.xml": `<w:p><w:ins w:author="Author 1" w:initials=""><w:t>In x.md</w:t></w:ins><w:t></w:t></w:p>`,
    },
  ],
  [
    "a table",
    {
      [types]: "<Types/>",
      "xl/workbook.xml": '<w><x15ac:absPath url="D:\\Ada\\"/><fileSharing userName="Ada"/></w>',
      "xl/connections.xml": '<c><dbPr connection="User ID=Ada;Password=x" command="a"/></c>',
      "xl/comments1.xml": "<c><author>Ada</author><t>Ada:</t><t>\nAda: 1/2</t></c>",
      "xl/sheet.xml": '<s><c r="A1"><v>1</v></c><pageSetup scale="9" r:id="r1"/></s>',
    },
    {
      [types]: "<Types/>",
      "xl/workbook.xml": '<w><x15ac:absPath url=""/><fileSharing userName="Author 1"/></w>',
      "xl/connections.xml": '<c><dbPr connection="" command="a"/></c>',
      "xl/comments1.xml": "<c><author>Author 1</author><t>Author 1:</t><t>\nAda: 1/2</t></c>",
      "xl/sheet.xml": '<s><c r="A1"><v>1</v></c><pageSetup scale="9"/></s>',
    },
  ],
  [
    "an open document",
    {
      mimetype: "application/vnd.oasis.opendocument.text",
      "META-INF/manifest.xml": "<m/>",
      "meta.xml": "<office:meta><dc:creator>Ada</dc:creator></office:meta>",
      "content.xml": '<a><dc:creator>Ada</dc:creator><i xlink:href="file:///srv/Ada/x.png"/></a>',
    },
    {
      "META-INF/manifest.xml": "<m/>",
      "meta.xml": "<office:meta></office:meta>",
      "content.xml": '<a><dc:creator>Author 1</dc:creator><i xlink:href="x.png"/></a>',
    },
  ],
])("%s doesn't tell who made it, and where", async (_name, parts, kept) => {
  expect(await textsOf(await clean(officeFile(parts)))).toEqual(kept);
});

test("a password with signs that a document writes in another way is covered whole", async () => {
  const text = "<p>password: xy&amp;1234&quot;, R&amp;D &lt;1</p>";
  const plain = await clean(officeFile({ [types]: "<Types/>", "a.xml": text }), true);
  expect(await textsOf(plain)).toMatchObject({
    "a.xml": '<p>password: [redacted]", R&amp;D &lt;1</p>',
  });
});

test("a secret in a document is covered, also where it is cut into pieces", async () => {
  const file = officeFile({
    [types]: "<Types/>",
    "a.xml.rels": `<R>${relation("hyperlink", `https://x.example/a?key=${key}`, "External")}</R>`,
    "a.xml": `<a><p><t>Key</t></p><p><t>${key.slice(0, 9)}</t><t>${key.slice(9)}</t></p></a>`,
  });
  await expect(clean(file)).rejects.toThrow(needsReview);
  expect(await textsOf(await clean(file, true))).toMatchObject({
    "a.xml.rels": `<R>${relation("hyperlink", "https://x.example/", "External")}</R>`,
    "a.xml": "<a><p><t>Key</t></p><p><t>[redacted]</t><t></t></p></a>",
  });
});

/** Each object by its number, and the state before, if there was one. */
function pdfOf(objects: Record<number, string>, before = ""): string {
  let file = before || "%PDF-1.5\n";
  const last = /startxref\n(\d+)\n%EOF\n$/.exec(before)?.[1];
  const places = Object.entries(objects).map(([id, object]) => {
    const place = String(file.length).padStart(10, "0");
    file += `${id} 0 obj\n${object}\nendobj\n`;
    return `${id} 1\n${place} 00000 n \n`;
  });
  const trailer = `<</Size 9/Root 1 0 R/Info 7 0 R${last ? `/Prev ${last}` : ""}>>`;
  return `${file}xref\n${places.join("")}trailer${trailer}\nstartxref\n${file.length}\n%EOF\n`;
}

const catalog = "<</Type/Catalog/Pages 2 0 R/Metadata 6 0 R>>";
const firstState = pdfOf({
  1: catalog,
  2: "<</Type/Pages/Kids[3 0 R]/Count 1>>",
  3: "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[5 0 R]>>",
  4: "<</Length 8 0 R>>stream\n(Ada was here)Tj\nendstream",
  5: "<</Subtype/Text/Rect[0 0 9 9]/T(Ada)/Contents(In /home/ada/x.md)>>",
  6: "<</Length 3>>stream\nAda\nendstream",
  7: "<</Author(Ada)>>",
  8: "15",
});
const newText = { 4: "<</Length 9>>stream\n(Hello)Tj\nendstream" };
/** The same page with its objects packed into one. */
const packed =
  "JVBERi0xLjUKJb/3ov4KMSAwIG9iago8PCAvVHlwZSAvT2JqU3RtIC9MZW5ndGggMjE4IC9GaWx0ZXIgL0ZsYXRlRGVjb2" +
  "RlIC9OIDUgL0ZpcnN0IDI2ID4+CnN0cmVhbQp4nE2PwYrCMBCG7/sU/1EvplvtrgEp7PZUpFBcb4uHrJnVwppInUJ9e6ex" +
  "0SUhkMmX759JkWCOLMECeoEMabLEG1KtX1YrqIrYWMMG74JtoGpzoIvw4bK9ngmqkOc/f0Cehx+F7xzjFWrd2Au+RTuwu0" +
  "jfBSP74ZznAcoiVHjH5KS2vEdUZBvz6XthEllaD3s3aFrBYiN1Q3sq3a9HsFoj+Xn+P/LZ3eiflA7q6E+kZD7Vz052CrWh" +
  "PcckhJyv7oeDZEs9y4mJ2KfRHPp/DNPx0bcjILUb2FRdAWVuZHN0cmVhbQplbmRvYmoKNyAwIG9iago8PCAvVHlwZSAvTW" +
  "V0YWRhdGEgL0xlbmd0aCAzID4+CnN0cmVhbQpBZGFlbmRzdHJlYW0KZW5kb2JqCjggMCBvYmoKPDwgL0xlbmd0aCAxMiAv" +
  "RmlsdGVyIC9GbGF0ZURlY29kZSA+PgpzdHJlYW0KeJwrVAjkAgAC1ADtZW5kc3RyZWFtCmVuZG9iago5IDAgb2JqCjw8IC" +
  "9UeXBlIC9YUmVmIC9MZW5ndGggMzUgL0ZpbHRlciAvRmxhdGVEZWNvZGUgL0RlY29kZVBhcm1zIDw8IC9Db2x1bW5zIDQg" +
  "L1ByZWRpY3RvciAxMiA+PiAvVyBbIDEgMiAxIF0gL0luZm8gNiAwIFIgL1Jvb3QgMiAwIFIgL1NpemUgMTAgL0lEIFs8MT" +
  "FhYWI1ZDc1NDQ1ZTg0MGY3ODBmMjljYjYxYjIxZTk+PDExYWFiNWQ3NTQ0NWU4NDBmNzgwZjI5Y2I2MWIyMWU5Pl0gPj4K" +
  "c3RyZWFtCnicY2IAAiZGBn4Q8YmBCchjRCf+M/r8AbKcQbJBDABHVQP5CmVuZHN0cmVhbQplbmRvYmoKc3RhcnR4cmVmCj" +
  "Q4MgolJUVPRgo=";

test.each([
  ["as it was changed", pdfOf(newText, firstState), "(Hello)Tj"],
  ["behind other bytes", `\r\n\r\n${pdfOf(newText, firstState)}`, "(Hello)Tj"],
  ["with packed objects", Buffer.from(packed, "base64").toString("latin1"), "/MediaBox"],
])("a PDF file %s has only what is read", async (_name, file, kept) => {
  const plain = await clean(Buffer.from(file, "latin1"));
  const text = plain.toString("latin1");
  expect(text).toContain(kept);
  expect(text).toContain(`<feff${Buffer.from("In x.md", "utf16le").swap16().toString("hex")}>`);
  expect(text).not.toMatch(/Ada|Info|Metadata|PieceInfo/);
  // It can be read again, and has nothing more to lose.
  expect((await clean(plain)).length).toBe(plain.length);
});

test.each([
  ["locked", pdfOf({ 1: "<</Encrypt 1>>" }).replace("/Info", "/Encrypt")],
  ["signed", pdfOf({ 1: "<</Pages<</ByteRange[0 1]>>>>" })],
  ["damaged", firstState.slice(0, -30)],
  ["endless", pdfOf({ 1: "[".repeat(100_000) })],
  ["vast", pdfOf({ 1: "<</Pages 300000000 0 R>>", 300000000: "<<>>" })],
  ["old", "\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1"],
  ["cut", "PK\x03\x04[Content_Types].xml"],
])("a %s file, which can't be cleaned, isn't shared", async (_name, file) => {
  await expect(clean(Buffer.from(file, "latin1"))).rejects.toThrow(cannotClean);
});
