import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type PeerCallbacks,
  PeerCoordinationBus,
  type PeerOrigin,
} from "./peer-coordination-bus.ts";
import type { PeerSession } from "./peer-session.ts";

let sessions: Map<string, PeerSession>;
let listeners: Set<(chatId: string) => void>;
let consent: ReturnType<typeof vi.fn<PeerCallbacks["consent"]>>;
let bus: PeerCoordinationBus;

function session(chatId: string, projectId?: string): [string, PeerSession] {
  const common = { title: chatId, agent: "codex", status: "idle", updatedAt: "" } as const;
  const rights = { permission: "edit", scope: "folder" } as const;
  return [chatId, { ...common, ...rights, chatId, projectId, messages: [] }];
}

beforeEach(() => {
  vi.useFakeTimers();
  listeners = new Set();
  consent = vi.fn<PeerCallbacks["consent"]>(async () => true);
  sessions = new Map([session("a", "p"), session("b", "p"), session("c", "p"), session("d")]);
  bus = new PeerCoordinationBus({
    read: async (_uid, chatId) => ({ ...sessions.get(chatId)! }),
    list: async () => [...sessions.values()],
    subscribe: (_uid, listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    after: (delayMs, callback) => {
      const timer = setTimeout(callback, delayMs);
      return () => clearTimeout(timer);
    },
    consent,
    deliver: async () => ({ status: "noted" }),
  });
});
afterEach(() => {
  if (listeners.size > 0 || vi.getTimerCount() > 0) throw new Error("Something was left open.");
  vi.useRealTimers();
});

const origin = (chatId: string): PeerOrigin => ({
  uid: "ana",
  chatId,
  turnId: "turn",
  assistant: false,
  ownerInitiated: true,
  tainted: false,
  readOnly: false,
});

const call = (from: string, tool: string, args: object, signal = new AbortController().signal) =>
  bus.call(origin(from), tool, args, signal);

const send = (chatId: string) => call("a", "send_message_to_chat", { chatId, message: "Hi" });

function setStatus(chatId: string, status: PeerSession["status"]): void {
  sessions.get(chatId)!.status = status;
  for (const listener of listeners) listener(chatId);
}

test("the user is asked once a turn for a project, or else for each pair of chats", async () => {
  await Promise.all([send("b"), send("c")]);
  await send("d");
  await send("d");
  const scopes = () => consent.mock.calls.map(([, , , scope]) => scope);
  expect(scopes()).toEqual(["project:p", "chats:a,d"]);
  bus.endTurn("ana", "a", "turn");
  consent.mockRejectedValueOnce(new Error("No window."));
  await expect(send("b")).rejects.toThrow("No window.");
  consent.mockResolvedValue(false);
  const declined = { status: 403, code: "peer_declined" };
  await expect(send("b")).rejects.toMatchObject(declined);
  await expect(send("c")).rejects.toMatchObject(declined);
  expect(scopes()).toHaveLength(4);
});

test("each order to a chat that may do more is asked for, also after a yes", async () => {
  await send("b");
  sessions.get("b")!.permission = "full";
  await send("b");
  await send("b");
  expect(consent).toHaveBeenCalledTimes(3);
  expect(consent.mock.lastCall).toMatchObject([{}, { permission: "full" }, "Hi", "project:p", {}]);
});

test("a chat waits until all others are free, through short pauses between their turns", async () => {
  setStatus("b", "running");
  setStatus("c", "waiting");
  const result = vi.fn<(value: unknown) => void>();
  void call("a", "wait_for_chats", { chatIds: ["b", "c"] }).then(result);
  await vi.advanceTimersByTimeAsync(1000);
  setStatus("c", "idle");
  setStatus("b", "idle");
  await vi.advanceTimersByTimeAsync(100);
  setStatus("b", "running");
  await vi.advanceTimersByTimeAsync(1000);
  expect(result).not.toHaveBeenCalled();
  setStatus("b", "idle");
  await vi.advanceTimersByTimeAsync(1000);
  expect(result.mock.calls).toMatchObject([[{ status: "completed", sessions: { length: 2 } }]]);
});

test("waiting ends with its time, with a circle and with the call", async () => {
  for (const id of ["a", "b", "c"]) setStatus(id, "running");
  const first = call("a", "wait_for_chats", { chatIds: ["b"], timeoutSeconds: 60 });
  const cancelled = new AbortController();
  const second = call("b", "wait_for_chats", { chatIds: ["c"] }, cancelled.signal);
  await vi.advanceTimersByTimeAsync(0);
  const circle = { status: "deadlock_cycle_detected" };
  expect(await call("c", "wait_for_chats", { chatIds: ["a"] })).toMatchObject(circle);
  expect(await call("c", "wait_for_chats", { chatIds: ["c"] })).toMatchObject(circle);
  cancelled.abort(new Error("The turn ended."));
  await expect(second).rejects.toThrow("The turn ended.");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await first).toMatchObject({ status: "timed_out" });
});

test.each([
  ["send_message_to_chat", { chatId: "a", message: "To myself" }, 400],
  ["send_message_to_chat", { chatId: "b", message: "x".repeat(20_001) }, 400],
  ["wait_for_chats", { chatIds: [] }, 400],
  ["delete_chat", {}, 404],
])("refuses %s with wrong arguments", async (tool, args, status) => {
  await expect(call("a", tool, args)).rejects.toMatchObject({ status });
  expect(consent).not.toHaveBeenCalled();
});
