import { createTranslator } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { assistantErrorText } from "./assistant-error-text.ts";

const general = "Couldn’t complete this request";
const failed = (message: string, more: object = {}) => Object.assign(new Error(message), more);

test.each([
  ["a sentence for people", failed("The name is taken."), "The name is taken."],
  [
    "a sentence that came through the bridge",
    failed("Error invoking remote method 'bots:save': Error: The name is taken."),
    "The name is taken.",
  ],
  ["a stopped request", failed("", { name: "AbortError" }), ""],
  ["a path", failed("Can't open /Users/me/notes"), general],
  ["a key", failed(`Bad key AIza${"x".repeat(20)}`), general],
  ["a word for programs", failed("bot_name_taken"), general],
  ["a word for programs, meant for users", failed("a_b", { userFacing: true }), "a_b"],
  ["a long message", failed("Long. ".repeat(60)), general],
  [
    "full storage",
    failed("x", { code: "storage_quota_exceeded" }),
    "Cloud storage is full. Local files are safe — upgrade or free space to resume sync.",
  ],
])("%s is told as a notice can tell it", (_, failure, text) => {
  expect(assistantErrorText(failure, createTranslator())).toBe(text);
});
