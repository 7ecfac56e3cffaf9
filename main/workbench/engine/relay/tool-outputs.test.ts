import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, expect, test, vi } from "vitest";
import { inlineZundraToolOutputs, type RequestBudget } from "./tool-outputs.ts";

const home = realpathSync(mkdtempSync(join(tmpdir(), "tool-outputs-")));
afterAll(() => rmSync(home, { recursive: true }));
const context = { home, conversationIds: ["one"] };

/** What the engine tells its model of an output that it has written down. */
function shortened(
  step: number,
  whole: string,
  { head = whole.slice(0, 4), tail = whole.slice(-4), prefix = "" } = {},
) {
  const place = `.gemini/antigravity-cli/brain/one/.system_generated/steps/${step}/output.txt`;
  const path = join(home, place);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, whole);
  const found = `The tool's output was truncated due to being too long. You can find the full output in a file at ${pathToFileURL(path).href}.`;
  const shown = "Here is a preview with the middle of the output truncated:";
  return `${prefix}${found}\n\n${shown}\n${head}\n<truncated 9 of 17 bytes from the middle of the output>\n${tail}`;
}

const bodyOf = (outputs: string[], more: object[] = []) => {
  const parts = outputs.map((output) => ({
    functionResponse: { name: "run", response: { output } },
  }));
  return Buffer.from(
    JSON.stringify({ contents: [{ role: "user", parts: [...parts, ...more] }] }, undefined, 1),
  );
};
const outputsOf = (body: Buffer) => {
  const { contents } = JSON.parse(body.toString()) as {
    contents: { parts: { functionResponse?: { response: { output: string } } }[] }[];
  };
  return contents[0]?.parts.flatMap(
    ({ functionResponse }) => functionResponse?.response.output ?? [],
  );
};
const budget: RequestBudget = {
  inputTokens: 1_000_000,
  maxBytes: 1_000_000,
  countTokens: async () => undefined,
};

test("the model reads an output whole, with what stood before it", async () => {
  const whole = "begin, middle and end";
  const body = bodyOf([shortened(1, whole), shortened(2, whole, { prefix: "Exit code 1\n" })]);
  const sent = await inlineZundraToolOutputs(body, context, budget);
  expect(outputsOf(sent)).toEqual([whole, `Exit code 1\n${whole}`]);
  expect(sent.toString()).not.toContain("\n");
});

test("of what doesn't fit, the newest is whole", async () => {
  const wholes = ["a", "b", "c"].map((letter) => letter.repeat(3000));
  const previews = wholes.map((whole, index) => shortened(10 + index, whole));
  const countTokens = vi.fn<RequestBudget["countTokens"]>(async (body) => body.length);
  const few = { ...budget, inputTokens: 7500, countTokens };
  const sent = await inlineZundraToolOutputs(bodyOf(previews), context, few);
  expect(outputsOf(sent)).toEqual([previews[0], wholes[1], wholes[2]]);
});

const whole = "begin, middle and end";
test.each<[string, () => Buffer, Partial<RequestBudget>]>([
  ["nothing was shortened", () => bodyOf(["short"]), {}],
  ["the end is another", () => bodyOf([shortened(20, whole, { tail: "end!" })]), {}],
  ["there is no room", () => bodyOf([shortened(21, whole)]), { reserveBytes: () => false }],
  [
    "the body would be too large",
    () => bodyOf([shortened(22, "x".repeat(5000))]),
    { maxBytes: 4000 },
  ],
  [
    "pictures can't be counted",
    () => bodyOf([shortened(23, whole)], [{ inlineData: { data: "a" } }]),
    {},
  ],
  ["the model can read no more", () => bodyOf([shortened(24, whole)]), { inputTokens: 0 }],
])("a request stays as it is, byte for byte: %s", async (_name, make, limits) => {
  const body = make();
  expect(await inlineZundraToolOutputs(body, context, { ...budget, ...limits })).toBe(body);
  expect(await inlineZundraToolOutputs(body, undefined, budget)).toBe(body);
});
