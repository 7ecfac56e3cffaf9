import { expect, test } from "vitest";
import { resolveZundraPrompt } from "./slash-prompts.ts";

test.each([
  ["/Learn  tidy\ntests", /^Distill [^]*\n\nFocus on: tidy\ntests$/, "tidy\ntests"],
  ["/learn", /^Distill .*external tools\.$/, "Save learnings"],
  ["/clarify", /^\/grill-me Interview me /, "Clarify first"],
  [" /clarify a shop ", /^\/grill-me a shop$/, "a shop"],
  ["/BOOST", /^\/boost$/, "Deep solve"],
  ["/learnx ", /^\/learnx $/, "/learnx "],
  ["Please /learn", /^Please \/learn$/, "Please /learn"],
])("%j reaches the agent as its prompt", (text, wirePrompt, displayText) => {
  expect(resolveZundraPrompt(text)).toEqual({
    wirePrompt: expect.stringMatching(wirePrompt) as string,
    displayText,
  });
});
