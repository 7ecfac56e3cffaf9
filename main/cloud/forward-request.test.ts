import { expect, test, vi } from "vitest";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { createForwarder } from "./forward-request.ts";

const cloud = serviceForTests();
const forward = (method: string, path: string, body?: unknown, key?: string) =>
  createForwarder(cloud.service.url)("ada", path, method, body, key);

test.each([
  ["GET", "/v1/workspace/billing/checkout", "method"],
  ["POST", "/v1/workspace/storage", "method"],
  ["GET", "/v1/sessions/a/b/c/d/e", "request"],
  ["GET", "/v1/sessions?limit=1", "request"],
  ["GET", "/v1/sessions?cursor=a&cursor=b", "request"],
  ["GET", "/v1/sessions/../workspace/key", "request"],
  ["GET", "/v1/devices/..", "request"],
  ["GET", "/v1/credits", "request"],
  ["GET", "//example.org/v1/sessions", "request"],
  ["TRACE", "/v1/sessions", "request"],
])("%s %s is refused before anybody is asked", async (method, path, what) => {
  await expect(forward(method, path)).rejects.toThrow(`Invalid workspace ${what}.`);
  expect(cloud.service.heard()).toEqual([]);
});

test("a body must fit, and a key too", async () => {
  const body = "Invalid workspace body.";
  await expect(forward("GET", "/v1/sessions", {})).rejects.toThrow(body);
  const long = "a".repeat(32 * 1024 * 1024 - 1);
  await expect(forward("POST", "/v1/sessions/chat/turns", long)).rejects.toThrow(body);
  const wrongKey = forward("POST", "/v1/sessions/chat/turns", {}, "a:b");
  await expect(wrongKey).rejects.toThrow("Invalid workspace request.");
});

test("a no of the service is an answer, with or without its reason", async () => {
  expect(await forward("GET", "/v1/sessions?cursor=")).toMatchObject({
    status: 200,
    data: { chats: [{ id: "chat" }] },
  });
  expect(await forward("GET", "/v1/sessions/unknown")).toMatchObject({
    status: 404,
    data: { error: { code: "session_not_found" } },
  });
  expect(await forward("POST", "/v1/sessions/chat/prewarm")).toEqual({ status: 204, data: null });
  const nonsense = { name: "nonsense", value: "<html>", times: 1 } as const;
  cloud.service.strike({ ...nonsense, at: "GET /v1/sessions/:chat" });
  await expect(forward("GET", "/v1/sessions/chat")).rejects.toThrow("JSON");
});

test("the service has between half a minute and an hour, and whoever asked can give up", async () => {
  const limits = vi.spyOn(AbortSignal, "timeout");
  const ask = createForwarder(cloud.service.url);
  for (const timeoutMs of [5000, 3_630_000, 10_000_000]) {
    await ask("ada", "/v1/sessions", "GET", undefined, null, { timeoutMs });
  }
  expect(limits.mock.calls.flat()).toEqual([30_000, 3_630_000, 3_660_000]);
  const stopped = { signal: AbortSignal.abort() };
  const left = ask("ada", "/v1/sessions", "GET", undefined, null, stopped);
  await expect(left).rejects.toThrow("aborted");
});
