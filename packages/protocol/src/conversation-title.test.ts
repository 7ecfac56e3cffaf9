import { expect, test } from "vitest";
import {
  cleanConversationTitle,
  conversationTitleInput,
  parseConversationTitle,
  titleMatchesRequest,
} from "./conversation-title.ts";

test.each([
  ['\n\n**Title:** "Fix the login page."\nBecause…', "Fix the login page"],
  ["## Learn C# and C++!", "Learn C# and C++"],
  ["- `npm  test`\tfails", "npm test fails"],
  ["“修复登录页面”。", "修复登录页面"],
  ["Show [hello.html](/tmp/hello(1).html) beside [`b.md`](/tmp/b", "Show hello.html beside b.md"],
  ["*** \n", ""],
  ["a".repeat(100), "a".repeat(80)],
  [`${"a".repeat(79)}😀`, "a".repeat(79)],
  ["*".repeat(1_000_000), ""],
])("cleans a title: %.30s", (text, title) => {
  expect(cleanConversationTitle(text)).toBe(title);
});

test.each([
  ["修复登录页面", "Fix the login page", false],
  ["修复登录页面", "修复 login", true],
  ["https://a.example 看看这个网页有什么问题，请帮我修复", "https://a.example", true],
  ["Explain 你好 please to me", "Explaining a greeting", true],
  ["ログインページを修正", "Fix the login page", true],
  ["Fix it", " ", false],
])("whether %j can be called %j: %s", (prompt, title, matches) => {
  expect(titleMatchesRequest(title, prompt)).toBe(matches);
  expect(parseConversationTitle(title, prompt)).toBe(matches ? title : undefined);
});

test("a message is named after its beginning", () => {
  expect(conversationTitleInput("  Fix\n\n the   login page ", 12)).toBe("Fix the logi");
  expect(conversationTitleInput(" \n ", 60)).toBe("");
});
