import { expect, test } from "vitest";
import { parseOptionLabel } from "./option-label.ts";

test.each([
  ["(Recommended) Use the cache", { title: "Use the cache", recommended: true }],
  ["Use the cache 【推荐】", { title: "Use the cache", recommended: true }],
  ["Recommended: keep both", { title: "keep both", recommended: true }],
  ["Fast path — skips the validation", { title: "Fast path", description: "skips the validation" }],
  ["A - something longer", { title: "A - something longer" }],
  ["Keep: yes", { title: "Keep: yes" }],
  ["Keep: all existing files", { title: "Keep", description: "all existing files" }],
  ["保留：所有文件", { title: "保留", description: "所有文件" }],
  ["选项 1:1 比例：适合方形图片", { title: "选项 1:1 比例", description: "适合方形图片" }],
  ["Rebuild (takes an hour)", { title: "Rebuild", description: "takes an hour" }],
  [{ label: "Keep: all files [recommended]", description: "Safe" }, { title: "Keep: all files" }],
])("the option %j", (option, parsed) => {
  expect(parseOptionLabel(option)).toMatchObject(parsed);
});
