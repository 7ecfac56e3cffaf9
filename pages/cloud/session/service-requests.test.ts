import { afterEach, expect, test, vi } from "vitest";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import { WorkspaceHttpError } from "./http-errors.ts";
import { ServiceRequests, type SessionAccess } from "./service-requests.ts";

const all = serviceForTests();
afterEach(() => void vi.useRealTimers());

const ending = () => new AbortController();
const direct = (signal = ending().signal) =>
  new ServiceRequests(all.service.url, { uid: "ada", getIdToken: async () => "ada" }, signal);
const through = (nativeRequest: SessionAccess["nativeRequest"], signal = ending().signal) =>
  new ServiceRequests("https://api.zundra.test", { uid: "ada", nativeRequest }, signal);

function isAllowed(origin: string): boolean {
  try {
    return Boolean(new ServiceRequests(origin, { uid: "ada" }, ending().signal));
  } catch {
    return false;
  }
}

test("a user's token goes to safe places alone", () => {
  const safe = ["https://api.zundra.test", "http://localhost:8080", "http://[::1]:8080"];
  const unsafe = [
    "https://api.zundra.test/",
    "https://api.zundra.test/v1",
    "http://api.zundra.test",
    "http://localhost.evil.test",
    "ws://localhost",
    "",
  ];
  expect([...safe, ...unsafe].filter(isAllowed)).toEqual(safe);
});

test.for(["/v2/x", "//evil.test/v1/", "https://evil.test/v1/", "/v1\\..\\..", "v1/"])(
  "no request leaves the service's own routes: %s",
  async (path) => {
    const send = vi.fn<() => Promise<never>>();
    await expect(through(send).request(path)).rejects.toThrow("Invalid workspace route");
    expect(send).not.toHaveBeenCalled();
  },
);

test.for([
  [409, { error: { code: "revision_conflict" } }, /^This conversation changed on another/, true],
  [400, { error: { code: "invalid_cursor", message: "invalid_cursor" } }, /\(HTTP 400\)$/, false],
  [500, { error: { message: " The disk is full. " } }, /^The disk is full\.$/, false],
  [400, { error: { code: "constructor" } }, /\(HTTP 400\)$/, false],
  [502, "<html>", /^Zundra workspace request failed \(HTTP 502\)$/, false],
] as const)("what a refusal says: %s %j", async ([status, data, text, userFacing]) => {
  const failure = through(async () => ({ status, data })).request("/v1/sessions");
  await expect(failure).rejects.toMatchObject({
    message: expect.stringMatching(text) as string,
    status,
    userFacing,
  });
  await expect(failure).rejects.toBeInstanceOf(WorkspaceHttpError);
});

test("without a main process the page asks by itself, and gives up after half a minute", async () => {
  const { request } = direct();
  expect(await request("/v1/sessions/chat")).toMatchObject({ chat: { id: "chat" } });
  expect(await request("/v1/sessions/chat/prewarm", "POST")).toBeUndefined();
  await expect(request("/v1/sessions/none")).rejects.toMatchObject({ code: "session_not_found" });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const release = all.service.hold("list");
  const late = request("/v1/sessions").catch(String);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await late).toContain("Workspace request timed out");
  release();
});

test("an answer arrives while it is made, and whole at its end", async () => {
  const question = { question: "Why? Now", priorMessages: [] };
  const path = "/v1/sessions/chat/side-question";
  const events: unknown[] = [];
  const hear = (event: Record<string, unknown>) => void events.push(event.type);
  const answer = await direct().streamRequest(path, question, ending().signal, hear);
  expect(events).toEqual(["title", "meta", "delta"]);
  expect(answer).toMatchObject({ type: "done", title: "Why" });
  const native = through(async () => ({ status: 200, data: "whole" }));
  expect(await native.streamRequest(path, question, ending().signal, hear)).toBe("whole");
  expect(events).toHaveLength(3);
});

test("nothing is asked or answered once the session has ended", async () => {
  const end = ending();
  const { request } = through(async () => {
    end.abort(new Error("Signed out"));
    return { status: 200, data: {} };
  }, end.signal);
  await expect(request("/v1/sessions")).rejects.toThrow("Signed out");
  await expect(request("/v1/sessions")).rejects.toThrow("Signed out");
});
