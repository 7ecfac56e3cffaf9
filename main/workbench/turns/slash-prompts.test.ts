import { expect, test } from "vitest";
import { resolveZundraPrompt } from "./slash-prompts.ts";

test.each([
  ["/Learn  tidy\ntests", /^Distill [^]*\n\nFocus on: tidy\ntests$/, "tidy\ntests"],
  ["/learn", /^Distill .*external tools\.$/, "Save learnings"],
  ["/clarify", /^Interview me .* implementation\.$/, "Clarify first"],
  [" /clarify a shop ", /^Interview me [^]*\n\na shop$/, "a shop"],
  ["/BOOST", /^\/boost$/, "Deep solve"],
  ["/learnx ", /^\/learnx $/, "/learnx "],
  ["Please /learn", /^Please \/learn$/, "Please /learn"],
])("%j reaches the agent as its prompt", (text, wirePrompt, displayText) => {
  expect(resolveZundraPrompt(text)).toEqual({
    wirePrompt: expect.stringMatching(wirePrompt) as string,
    displayText,
  });
});

test("our own engine has a command for an interview", () => {
  const { wirePrompt } = resolveZundraPrompt("/clarify a shop", true);
  expect(wirePrompt).toBe("/grill-me a shop");
});
