import { expect, test } from "vitest";
import { isTurnChangedError, parseErrorMarker, quotaResetText } from "./error-markers.ts";

test.each([
  ["Error invoking remote method 'chats:send': Error: [zundra:credits] quota", "credits"],
  ["[zundra:web-missing]", "webMissing"],
  ["[zundra:response-failed]", "general"],
  ["Your credits were all exhausted", "credits"],
  ["402 rows", "credits"],
  ["4021 rows", "general"],
  ["exhausted, then credits", "general"],
  ["RESOURCE_EXHAUSTED", "quota"],
  ["PERMISSION_DENIED: API Error", "modelAccess"],
  ["403: this model needs a plan", "modelAccess"],
  ["EACCES: permission denied", "permission"],
  ["Gemini Interactions API: no permission", "general"],
  ["connect ECONNREFUSED", "network"],
  ["The file was not found", "file"],
  ["The model `gpt-9` does not exist", "modelUnavailable"],
  ["The runtime isn't prepared", "component"],
  ["Turn interrupted", "stopped"],
])("%j is a failure of the kind %s", (message, kind) => {
  expect(parseErrorMarker(new Error(message))).toBe(kind);
});

test.each([
  ["Rate limit exceeded, resets in 1 h 5 m", "1h 5m"],
  ["[zundra:quota] Resets in 3 days", "3d"],
  ["[zundra:quota]", undefined],
])("when the quota of %j is full again", (message, reset) => {
  expect(quotaResetText(message)).toBe(reset);
});

test("a stop that came too late is known by its status, not by digits in the text", () => {
  expect(isTurnChangedError({ status: 409 })).toBe(true);
  expect(isTurnChangedError(new Error("interrupt_turn_changed"))).toBe(true);
  expect(isTurnChangedError(new Error("connect ECONNREFUSED 127.0.0.1:54090"))).toBe(false);
});
