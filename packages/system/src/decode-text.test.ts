import { expect, test } from "vitest";
import { decodeText } from "./decode-text.ts";

const bytes = (text: string, encoding: BufferEncoding) => Buffer.from(text, encoding);

test.each([
  ["UTF-8", bytes("Größe;5 €", "utf8"), "Größe;5 €"],
  ["UTF-8 with its mark", bytes("\uFEFFGröße", "utf8"), "Größe"],
  ["UTF-16", bytes("\uFEFFGröße\t東", "utf16le"), "Größe\t東"],
  ["UTF-16 the other way round", bytes("\uFEFFGröße", "utf16le").swap16(), "Größe"],
  ["Latin-1", bytes("Größe;Länge\r\n", "latin1"), "Größe;Länge\r\n"],
  ["Latin-1 that ends in an accent", bytes("Zürich, café", "latin1"), "Zürich, café"],
  ["the euro sign of Windows", Buffer.from([0x35, 0x20, 0x80, 0x20, 0x31]), "5 € 1"],
  ["a picture", Buffer.from("89504e470d0a1a0a0000", "hex"), undefined],
  ["something packed", Buffer.from("78da4b4c4a06000297b5f1e2".repeat(9), "hex"), undefined],
  ["nothing", Buffer.alloc(0), ""],
])("%s is read as what it is", (_what, given, text) => {
  expect(decodeText(given)).toBe(text);
});
