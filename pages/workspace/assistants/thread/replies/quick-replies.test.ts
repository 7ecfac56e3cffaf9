import { expect, test } from "vitest";
import { assistantQuickReplies } from "./quick-replies.ts";

test.each([
  ["The mail is ready.\nShould I send it?", "Yes, go ahead"],
  ["邮件写好了。确认吗？", "好的，继续"],
  ["要 send 吗？", "好的，继续"],
  ["Should I send it?\nThe mail is ready.", undefined],
  ["How old is the sender?", undefined],
  [`${"a".repeat(883)} Should I send it?`, undefined],
])("%s is answered with %s", (answer, first) => {
  expect(assistantQuickReplies(answer)[0]).toBe(first);
});
