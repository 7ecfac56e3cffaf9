import { expect, test } from "vitest";
import { zundraNotice } from "./engine-notices.ts";

test.each([
  ["error", "RESOURCE_EXHAUSTED, tool failed", "Google AI quota reached"],
  ["error", "Please log in again", "Google AI sign-in needed"],
  ["info", "MCP server error", "A connected tool is unavailable"],
  ["info", "error\nin mcp", "Service notice"],
  ["info", "token count over the limit", "This chat has reached its context limit"],
  ["info", "permission denied", "An action was blocked by access settings"],
  ["info", "no permission", "Check this chat’s permissions"],
  ["info", "An upgrade is required", "A Zundra component needs an update"],
  ["error", "boom", "Couldn’t complete this request"],
  ["info", "boom", "Service notice"],
])("a notice of severity %s that says %j reads %j", (severity, description, title) => {
  expect(zundraNotice({ severity, title: "", description })).toMatchObject({ severity, title });
});

test("a quota tells when it is full again, if the engine does", () => {
  expect(
    zundraNotice({ severity: "fatal", title: "Quota", description: "Resets in 2h30m" }),
  ).toEqual({
    severity: "info",
    category: "quota",
    title: "Google AI quota reached",
    description: "Resets in 2h 30m. Add a Gemini API key or use Zundra credits in Settings.",
  });
});
