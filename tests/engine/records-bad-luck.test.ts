import { expect, test } from "vitest";
import type { BadLuck } from "../doubles/engine/engine-double.ts";
import { privateMark } from "../doubles/engine/program/record.ts";
import { engineWorkbench } from "../engine-workbench.ts";

const search = { name: "search_web", args: { query: "beans" } };
const found = { structuredContent: { query: "beans" } };
const late = { name: "noResult", at: "search_web" };

/** What goes wrong, and what is known of a search in the end. */
const cases: [name: string, luck: BadLuck[], known: object][] = [
  ["a port of somebody else", [{ name: "foreignPort" }], { result: found }],
  ["a service that nobody finds", [{ name: "ninthPort" }], { result: found }],
  ["a result that nobody has written down", [late], {}],
  ["a result twice in the database", [{ name: "twoResults" }], { result: found }],
  ["a damaged database", [{ name: "badRow" }], { result: found }],
  ["a locked database", [{ name: "lockedDatabase" }], { result: found }],
  // From here on nothing can be read of the service.
  ["answers without limit", [{ name: "longReply", always: true }], { result: found }],
  ["a service that fails", [{ name: "serviceFails", always: true }], { result: found }],
  ["nobody who knows it", [late], { resultRecoveryError: true }],
];

test("a search ends, and has its result where somebody can tell it", async () => {
  const bench = await engineWorkbench({}, { version: "1.5.9" });
  const { engine, gemini } = bench;
  gemini.script("Search", [{ calls: [search] }, { text: "Done." }]);
  for (const [name, luck, expected] of cases) {
    engine.strike(...luck);
    const { status, items } = await bench.take(bench.chat({ permission: "full" }).id, "Search");
    const item = items.find(({ tool }) => tool === "search_web");
    expect([name, status, item]).toMatchObject([
      name,
      "completed",
      { status: "completed", ...expected },
    ]);
  }
  expect(JSON.stringify([bench.events, bench.problems])).not.toContain(privateMark);
  expect(engine.faults()).toEqual([]);
});
