import { expect, test } from "vitest";
import { decodePage } from "./page-title.ts";

const latin = (text: string) => Buffer.from(text, "latin1");

test.each([
  ["its server", latin("caf\xe9 \x80"), "text/html; charset=ISO-8859-1", "café €"],
  [
    "the page",
    latin("<meta charset=windows-1251>\xcc\xe8\xf0"),
    "",
    "<meta charset=windows-1251>Мир",
  ],
  [
    "XML",
    latin('<?xml version="1.0" encoding="koi8-r"?>\xed'),
    "",
    '<?xml version="1.0" encoding="koi8-r"?>М',
  ],
  ["nobody", latin("caf\xe9"), "text/html", "café"],
  ["somebody who is wrong", Buffer.from("café"), "text/html; charset=none", "café"],
])("a page is read in the encoding that %s names", (_who, page, type, text) => {
  expect(decodePage(page, type)).toBe(text);
});
