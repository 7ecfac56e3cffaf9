import { expect, test } from "vitest";
import { checkGeminiApiKey } from "./key-check.ts";

test.each<[string, number | "offline", string]>([
  ["taken", 200, "accepted"],
  ["unknown to the service", 400, "rejected"],
  ["not allowed", 403, "rejected"],
  ["asked too often", 429, "The Gemini API answered with status 429."],
  ["not checked", "offline", "The Gemini API could not be reached."],
])("a key that is %s", async (_name, status, verdict) => {
  const ask = async () => {
    if (status === "offline") throw new TypeError("fetch failed");
    return new Response("{}", { status });
  };
  expect(await checkGeminiApiKey("key", ask)).toBe(verdict);
});
