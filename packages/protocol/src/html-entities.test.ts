import { expect, test } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import { decodeHtmlEntities } from "./html-entities.ts";

test.each([
  ["Tom &amp; Jerry &#x1F600; &bogus; <b>x</b>", "Tom & Jerry 😀 &bogus; x"],
  ["&amp;lt;b&gt;&nbsp;&#0;&#9999999;", "&lt;b>"],
  [undefined, ""],
])("%j reads %j", (html, text) => {
  expect(decodeHtmlEntities(html)).toBe(text);
});

test.each(["<", "<a ", "&", "&#1", "&a"])("a megabyte of %j is read soon", (piece) => {
  const started = workTime();
  decodeHtmlEntities(piece.repeat(1_000_000 / piece.length));
  expect(workTime() - started).toBeLessThan(2000);
});
