import { describe, expect, it } from "vitest";
import {
  batchResultsFor,
  markInternalToolOutput,
  queryResultsFor,
} from "./native-search-results.ts";

const request = (id: string) => ({ id, arguments: { url: id } });
const call = (batch: unknown[], batchResults?: unknown[], status = "completed") => ({
  name: "read_url",
  status,
  arguments: { batch },
  mediaResult: { batchResults },
});

describe("a batch call", () => {
  it("gives a record for every request, without results that can't be told apart", () => {
    const results = [
      { id: "a", status: "failed", text: "x" },
      { id: "b", text: "1" },
      { id: "b", text: "2" },
    ];
    expect(batchResultsFor(call(["a", "b", "c"].map(request), results))).toEqual([
      { ...request("a"), status: "failed", text: "x" },
      { ...request("b"), status: "interrupted" },
      { ...request("c"), status: "interrupted" },
    ]);
    expect(batchResultsFor(call([request("a")], undefined, "running"))).toEqual([
      { ...request("a"), status: "running" },
    ]);
  });

  it("gives the results as they came when its requests are no proper ones", () => {
    const results = [{ id: "a" }];
    expect(batchResultsFor(call([request("a"), request("a")], results))).toBe(results);
    expect(batchResultsFor(call([{ id: "a" }], results))).toBe(results);
    expect(batchResultsFor({ ...call([request("a")], results), name: "other" })).toBe(results);
  });
});

const search = (query: string, queries: unknown[], status: string) => ({
  tool: "web_search",
  status,
  input: { query, queries },
});

it("gives a record for every query of a search that asked several", () => {
  expect(queryResultsFor(search("cats", ["cats", " dogs ", "", 1], "running"))).toEqual([
    { id: "query-1", query: "cats", status: "inProgress" },
    { id: "query-2", query: "dogs", status: "inProgress" },
  ]);
  expect(queryResultsFor(search("cats", ["dogs"], "completed"))?.[0]?.status).toBe("interrupted");
  expect(queryResultsFor(search("cats", [], "running"))).toBeUndefined();
});

const stepOutput = (chat: string) =>
  `/tmp/zundra-cloud-lease-1/profile/zundra/acp/${chat}/.gemini/antigravity-cli/brain/s/.system_generated/steps/12/output.txt`;
const read = (path: string) => ({ tool: "view_file", arguments: { AbsolutePath: path } });

it("marks reads of the own chat's step output alone", () => {
  const marked = { internalToolOutput: { step: 12 } };
  expect(markInternalToolOutput(read(`file://${stepOutput("c%31")}`), "c1")).toMatchObject(marked);
  for (const other of [stepOutput("c2"), "/tmp/output.txt", "file:///%"]) {
    const item = read(other);
    expect(markInternalToolOutput(item, "c1")).toBe(item);
  }
});
