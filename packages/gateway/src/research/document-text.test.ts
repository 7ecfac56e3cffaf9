import { expect, test } from "vitest";
import { documentText, isReadableDocument } from "./document-text.ts";

const old = Buffer.from("d0cf11e0a1b11ae1", "hex");
const locked = Buffer.concat([old, Buffer.from("EncryptedPackage", "utf16le")]);
const read = (name: string, bytes: Buffer) => {
  const extension = /\.\w+$/.exec(name)?.[0] ?? "";
  expect(isReadableDocument(extension, bytes)).toBe(true);
  return documentText({ bytes, extension, maximumLength: 1_000 }, () => new Uint8Array());
};

test.each([
  ["an old workbook.xls", old, "Save it as .xlsx"],
  ["an old text.doc", old, "Save it as .xlsx, .docx"],
  ["a locked one.xlsx", locked, "locked with a password"],
  ["a broken one.docx", Buffer.from("PK"), "damaged"],
  ["an empty one.txt", Buffer.from(" \n"), "No text"],
])("%s is refused with the reason", async (name, bytes, reason) => {
  await expect(read(name, bytes)).rejects.toThrow(reason);
});

test.each(["latin1", "utf16le"] as const)(
  "a table that Excel saved as %s is read",
  async (form) => {
    const mark = form === "latin1" ? "" : "\uFEFF";
    const text = "Größe;Länge\r\n1;2";
    expect(await read("a.csv", Buffer.from(mark + text, form))).toEqual({ text, truncated: false });
  },
);
