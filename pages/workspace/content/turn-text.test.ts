import { expect, test } from "vitest";
import { activityState, answerTextOf, copyTextOf } from "./turn-text.ts";

test("the answer is what was said to the user, or the last note", () => {
  const note = { id: "1", type: "agentMessage", text: "I look.", phase: "commentary" };
  const command = { id: "2", type: "commandExecution" };
  const answer = { id: "3", type: "agentMessage", text: "Done." };
  expect(answerTextOf({ items: [note, command, answer, { ...answer }] })).toBe("Done.\n\nDone.");
  expect(answerTextOf({ items: [command, note] })).toBe("I look.");
  expect(answerTextOf({ items: [note, command] })).toBe("");
});

const answer = (id: string, text: string) => ({ id, type: "agentMessage", text });

test("an answer is copied with the addresses of its sources", () => {
  const pointer = "https://vertexaisearch.cloud.google.com/grounding-api-redirect/AbC";
  const items = [
    answer("1", `See [A](${pointer}).\n\n**Sources:**\n- [A](${pointer})`),
    answer("2", "Done (generate_image, Google API).\n\nSources:\n- [B](https://b.c/)"),
  ];
  const redirects = new Map([[pointer, "https://a.b/"]]);
  expect(copyTextOf({ items }, undefined, redirects)).toBe(
    "See [A](https://a.b/).\n\nDone.\n\nSources:\n1. [A](https://a.b/)\n2. [B](https://b.c/)",
  );
});

test.each([
  [{ status: "inProgress" }, "running"],
  [{ status: "declined", error: "x" }, "declined"],
  [{ status: "cancelled" }, "stopped"],
  [{ status: "completed", exitCode: 1 }, "failed"],
  [{ status: "completed", result: { isError: true } }, "failed"],
  [{ status: "completed", exitCode: 0, result: {} }, "done"],
])("a step with %j is %s", (item, state) => {
  expect(activityState(item)).toBe(state);
});
