import { expect, test } from "vitest";
import { mcpEnvironment, mcpHeaders } from "./server-environment.ts";

test("a tool server gets the keys that the user gives it, and none of the program's", () => {
  expect(mcpEnvironment({ OPENAI_API_KEY: "theirs", PORT: "1" })).toMatchObject({
    OPENAI_API_KEY: "theirs",
    PORT: "1",
    GEMINI_API_KEY: "",
    ZUNDRA_KEY: "",
  });
  expect(mcpHeaders({ "X-Key": "a" })).toEqual({ "X-Key": "a" });
  expect(mcpHeaders({})).toBeUndefined();
});

test.each([[["a"]], [{ "a b": "c" }], [{ A: 1 }], [{ A: "b\0" }]])(
  "%j is no environment",
  (given) => {
    expect(() => mcpEnvironment(given)).toThrow("Invalid registered MCP environment.");
  },
);

test.each([[{ Host: "x" }], [{ a_b: "c" }], [{ a: "b\nc: d" }], ["a: b"]])(
  "%j are no headers",
  (given) => {
    expect(() => mcpHeaders(given)).toThrow("Invalid registered MCP headers.");
  },
);
