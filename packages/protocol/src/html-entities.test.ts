import { expect, test } from "vitest";
import { decodeHtmlEntities } from "./html-entities.ts";

test.each([
  ["Tom &amp; Jerry &#x1F600; &bogus; <b>x</b>", "Tom & Jerry 😀 &bogus; x"],
  ["&amp;lt;b&gt;&nbsp;&#0;&#9999999;", "&lt;b>"],
  [undefined, ""],
])("%j reads %j", (html, text) => {
  expect(decodeHtmlEntities(html)).toBe(text);
});
