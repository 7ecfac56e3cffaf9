import { expect, test } from "vitest";
import {
  isZundraStreamInterruptionNotice,
  possibleZundraResponseError,
  stripZundraStreamInterruption,
  zundraResponseError,
} from "./response-errors.ts";

test.each([
  ["⚠️ Agent executor error: HTTP 429, then the stream was reset", "[zundra:response-stream]"],
  ["\n⚠ agent executor error: stream\nclosed", "[zundra:response-failed]"],
  ["⚠ agent executor error: rate-limit, retry in 40s", "[zundra:quota:40s]"],
  ["⚠ agent executor error: request 14290", "[zundra:response-failed]"],
  ["⚠ agent executor error: insufficient_credits", "[zundra:credits]"],
  ["⚠ agent executor error: API key not valid", "[zundra:auth-invalid]"],
  ["⚠ agent executor error: 403", "[zundra:model-access]"],
  ["⚠ agent executor error: model x was not found", "[zundra:model-unavailable]"],
  ["⚠ WEEKLY quota reached. Resets in 3d4h.", "[zundra:subscription-quota:3d4h]"],
  ["⚠ Rate limit exceeded", "[zundra:subscription-quota]"],
  ["Weekly quota reached", undefined],
  ["The log says: ⚠ agent executor error: 429", undefined],
  ["⚠ Mind the gap", undefined],
])("the failure reported by %j", (text, marker) => {
  expect(zundraResponseError(text)).toBe(marker);
});

test("notices of an interrupted stream are taken out wherever they stand", () => {
  const notice =
    "\n⚠️ The stream was interrupted. Please continue the task you were working on.\n\n";
  expect(isZundraStreamInterruptionNotice(notice)).toBe(true);
  expect(stripZundraStreamInterruption(`One.${notice}Two.${notice}`)).toEqual({
    cleaned: "One.Two.",
    stripped: true,
  });
  expect(stripZundraStreamInterruption("\nOne")).toEqual({ cleaned: "\nOne", stripped: false });
});

test.each([
  ["", true],
  [" \n", true],
  ["⚠", true],
  ["⚠️ Agent exec", true],
  ["⚠ The stream was inter", true],
  ["⚠ agent executor error: 4", false],
  ["⚠ Attention", false],
  ["Agent", false],
])("whether %j may become a notice: %s", (beginning, possible) => {
  expect(possibleZundraResponseError(beginning)).toBe(possible);
});
