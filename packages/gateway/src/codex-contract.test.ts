import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { compareContracts, readProtocolContract } from "./codex-contract.ts";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-test-"));
  mkdirSync(join(folder, "v2"));
  for (const kind of ["ClientNotification", "ServerRequest", "ServerNotification"]) {
    write(kind, { oneOf: [] });
  }
  write("ClientRequest", { oneOf: [message("turn/start", "TurnStartParams")] });
  write("v2/TurnStartParams", { properties: { description: { type: "string" } } });
  write("v2/TurnStartResponse", { properties: { turn: {} } });
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function write(name: string, schema: object): void {
  writeFileSync(join(folder, `${name}.json`), JSON.stringify(schema));
}

function message(method: string, parameters: string) {
  return {
    properties: { method: { enum: [method] }, params: { $ref: `#/definitions/${parameters}` } },
  };
}

test.each<[string, boolean, () => void]>([
  [
    "a new method and new comments",
    false,
    () => {
      const newMethod = message("turn/dream", "TurnDreamParams");
      write("ClientRequest", { oneOf: [newMethod, message("turn/start", "TurnStartParams")] });
      write("v2/TurnStartResponse", { description: "The turn.", properties: { turn: {} } });
    },
  ],
  ["a method that has gone", true, () => write("ClientRequest", { oneOf: [] })],
  ["another answer", true, () => write("v2/TurnStartResponse", { properties: { id: {} } })],
  ["a parameter that has gone", true, () => write("v2/TurnStartParams", { properties: {} })],
])("%s in the tool's protocol needs a review: %s", (_name, requiresReview, change) => {
  const baseline = readProtocolContract(folder, "0.166.0");
  change();
  const live = readProtocolContract(folder, "0.166.0");
  expect(compareContracts(baseline, live)).toEqual({
    requiresReview,
    liveQualificationRequired: false,
  });
});

test("the same protocol in another version has still to be tried", () => {
  const baseline = readProtocolContract(folder, "0.166.0");
  const comparison = compareContracts(baseline, readProtocolContract(folder, "0.167.0"));
  expect(comparison).toEqual({ requiresReview: false, liveQualificationRequired: true });
});
