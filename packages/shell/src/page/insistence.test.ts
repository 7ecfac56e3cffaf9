import { expect, test } from "vitest";
import { Insistence } from "./insistence.ts";

test.each([
  ["at once", 0, true],
  ["after the user had time for something else", 600, false],
])("a frame that asks again %s", (_when, pause, isTooMany) => {
  const insistence = new Insistence();
  const answers = Array.from({ length: 9 }, (_, turn) => {
    const isOneTooMany = insistence.asks("frame", turn * (1000 + pause));
    insistence.answered(turn * (1000 + pause) + 1000);
    return isOneTooMany;
  });
  expect(answers).toEqual([...Array.from({ length: 8 }, () => false), isTooMany]);
});
