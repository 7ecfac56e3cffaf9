import { expect, test } from "vitest";
import { buildHtmlDocument } from "./preview-document.ts";

const options = { id: "1", fragment: "", inline: false, hasNetwork: false } as const;

test.each([
  ['<!doctype html>\n<!-- <html><head> --><html class="a">\n<head>', "<title>Beds</title>"],
  ["<!--><html>", '<body><script>print("<head>")</script>'],
  ["", '<p>Beds</p><script>print("<html><head>")</script>'],
])("what a page needs stands behind %j, before all that it does itself", (start, rest) => {
  const source = start + rest;
  const page = buildHtmlDocument({ ...options, theme: "light", foundation: {}, source }, () => "");
  expect(page.startsWith(`${start}<`)).toBe(true);
  expect(page).toContain(rest);
  expect(page.indexOf("data-options")).toBeLessThan(page.indexOf(rest));
});
