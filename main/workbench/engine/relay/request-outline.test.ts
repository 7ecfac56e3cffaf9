import { isRecord } from "@zundra/protocol/values";
import { expect, test } from "vitest";
import { outlineOf } from "./request-outline.ts";

const picture = "iVBO".repeat(10_000);

test("a request is read without its pictures, and gets them back after a change", () => {
  const parts = [
    { text: `The key "data": "${picture}" in a text, and a \\` },
    { inlineData: { mimeType: "image/png", data: picture } },
    {
      functionCall: { args: { 2: { data: `a"${picture}` }, 1: { data: `${picture}1` }, data: [] } },
    },
    { inlineData: { data: "short" } },
  ];
  const body = Buffer.from(JSON.stringify({ contents: [{ parts }] }, undefined, 1));
  const outline = outlineOf(body);
  expect(JSON.stringify(outline.request).length).toBeLessThan(body.length - picture.length);
  if (isRecord(outline.request)) outline.request.level = "high";
  expect(JSON.parse(outline.whole().toString())).toEqual({ contents: [{ parts }], level: "high" });
});
