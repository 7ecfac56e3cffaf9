import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DamagedFileError } from "@zundra/system/damaged-file";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { LocalPeerSessions, type PeerHost } from "./peer-sessions.ts";

let root: string;
let uid: string;
let chats: Map<string, ChatRecord>;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "peers-"));
  uid = "ana";
  chats = new Map(["one", "two", "three"].map((id) => [id, chat(id)]));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

function chat(id: string): ChatRecord {
  const time = "2025-03-03T08:00:00.000Z";
  const turn = { id: `${id}-turn`, status: "completed" as const, startedAt: time, items: [] };
  const common = { threadId: null, createdAt: time, updatedAt: time, archived: false };
  return { ...common, id, title: `Chat ${id}`, agent: "codex", status: "idle", turns: [turn] };
}

const deafHost = {
  changed: () => undefined,
  mailArrived: () => undefined,
  subscribe: () => () => undefined,
};

function open(consent: PeerHost["consent"] = async () => true) {
  const host = {
    interrupt: vi.fn<NonNullable<PeerHost["interrupt"]>>(async () => undefined),
    steer: vi.fn<NonNullable<PeerHost["steer"]>>(async () => undefined),
    wake: vi.fn<PeerHost["wake"]>(async () => undefined),
    onProblem: vi.fn<PeerHost["onProblem"]>(),
  };
  const store = {
    open: async (id: string) => chats.get(id)!,
    summaries: () =>
      Array.from(chats.values(), ({ turns, ...row }) => ({
        ...row,
        turnCount: turns.length,
        lastWords: "It is built.",
      })),
  };
  const peers = new LocalPeerSessions({
    ...deafHost,
    ...host,
    root,
    store,
    uid: () => uid,
    consent,
  });
  for (const known of chats.values()) peers.register(known);
  const call = (tool: string, args: object, from = "one") =>
    peers.call(from, `${from}-turn`, tool, args, new AbortController().signal);
  const send = (args: object) =>
    call("send_message_to_chat", { chatId: "two", message: "Built.", ...args });
  return { peers, host, call, send };
}

test.each([
  ["idle", "codex", {}, "noted", 1],
  ["running", "codex", {}, "queued_for_tool_boundary", 1],
  ["idle", "codex", { wake: true }, "started", 0],
  ["running", "codex", { wake: true }, "queued_for_tool_boundary", 1],
  ["running", "codex", { delivery: "steer" }, "steered", 0],
  ["idle", "claude", { delivery: "steer" }, "started", 0],
  ["running", "claude", { delivery: "steer" }, "queued_after_current_turn", 1],
  ["running", "codex", { delivery: "interrupt" }, "interrupted", 0],
] as const)(
  "to a chat that is %s with %s, %j is %s",
  async (status, agent, args, result, waiting) => {
    const target = chats.get("two")!;
    Object.assign(target, { status, agent });
    const { peers, host, send } = open();
    expect(await send(args)).toEqual({ status: result, chatId: "two", title: "Chat two" });
    expect(peers.messages("ana", "two")).toHaveLength(waiting);
    expect(host.wake).toHaveBeenCalledTimes(result === "started" ? 1 : 0);
    const isShown = result !== "steered" && result !== "interrupted";
    expect(target.turns[0]!.items).toMatchObject(
      isShown ? [{ type: "peerMessage", fromTitle: "Chat one", text: "Built." }] : [],
    );
  },
);

test("a turn begins with all mail, its pauses bring what needs no turn, and lost mail goes back", async () => {
  chats.get("two")!.status = "running";
  const { peers, host, send } = open();
  await send({ message: "First", wake: true });
  await send({ message: "Second" });
  expect(peers.peek("ana", "two", true)).toMatch(/> First[^]*> Second/);
  const mail = peers.takeMail("ana", "two");
  expect(mail.text).toMatch(/^(?![^]*First)[^]*> Second/);
  expect(peers.take("ana", "two")).toBe("");
  mail.putBack();
  mail.putBack();
  expect(peers.messages("ana", "two").map(({ message }) => message)).toEqual(["Second", "First"]);

  chats.get("two")!.status = "idle";
  await peers.complete(chats.get("two")!);
  expect(host.wake.mock.calls[0]![2]).toBe("Chat one: Second\nChat one: First");
  expect(peers.has("ana", "two")).toBe(false);
});

test("mail stays until it is delivered, and isn't delivered twice", async () => {
  chats.get("two")!.status = "running";
  const { peers, send } = open();
  await send({});
  const error = new Error("No turn to steer.");
  await expect(peers.boundary("ana", "two", () => Promise.reject(error))).rejects.toBe(error);
  const deliver = vi.fn<(text: string) => Promise<void>>(async () => {
    expect(peers.take("ana", "two", true)).toBe("");
    await peers.boundary("ana", "two", deliver);
    await send({ message: "Meanwhile" });
  });
  await peers.boundary("ana", "two", deliver);
  expect(deliver).toHaveBeenCalledOnce();
  expect(peers.messages("ana", "two")).toMatchObject([{ message: "Meanwhile" }]);
});

test("the 101st message of a mailbox is refused", async () => {
  const { peers, send } = open();
  await send({});
  const [file] = readdirSync(join(root, "peer-mailbox"));
  const messages = Array.from({ length: 100 }, () => peers.messages("ana", "two")[0]);
  writeFileSync(join(root, "peer-mailbox", file!), JSON.stringify({ version: 1, messages }));
  await expect(send({})).rejects.toMatchObject({ status: 429, code: "peer_mailbox_full" });
  expect(peers.messages("ana", "two")).toHaveLength(100);
  expect(chats.get("two")!.turns[0]!.items).toHaveLength(1);
});

test.each(["interrupt", "steer", undefined])(
  "whoever signs in while the user is asked keeps the chats to themselves: %s",
  async (delivery) => {
    const { host, peers, send } = open(async () => {
      uid = "ben";
      return true;
    });
    const forbidden = { status: 403, code: "peer_forbidden" };
    await expect(send({ delivery })).rejects.toMatchObject(forbidden);
    expect([host.interrupt, host.steer].flatMap((control) => control.mock.calls)).toEqual([]);
    expect(() => peers.take("ana", "two")).toThrow("peer_forbidden");
    expect(peers.messages("ana", "two")).toEqual([]);
  },
);

test("chats from before the first sign-in go to the first account, and to no other", async () => {
  uid = "local";
  await open().call("list_peer_sessions", {});
  uid = "ana";
  const ana = open();
  uid = "ben";
  const ben = open();
  chats.set("four", chat("four"));
  await expect(ben.call("read_peer_chat", { chatId: "one" }, "four")).rejects.toMatchObject({
    code: "peer_forbidden",
  });
  expect(await ben.call("list_peer_sessions", {}, "four")).toEqual({ sessions: [] });
  uid = "ana";
  expect(await ana.call("list_peer_sessions", { query: "TWO built" })).toMatchObject({
    sessions: [{ chatId: "two", latestConclusion: "It is built." }],
  });
});

test("files that can't be read are kept aside, and hold up nobody", async () => {
  const { send } = open();
  await send({});
  const owners = join(root, "peer-owners.json");
  const [name] = readdirSync(join(root, "peer-mailbox"));
  const mailbox = join(root, "peer-mailbox", name!);
  for (const path of [owners, mailbox]) writeFileSync(path, '{"version":2}');

  const reopened = open();
  expect(reopened.peers.take("ana", "two", true)).toBe("");
  await reopened.send({});
  expect(reopened.peers.messages("ana", "two")).toHaveLength(1);
  const kept = reopened.host.onProblem.mock.calls.map(
    ([error]) => (error as DamagedFileError).keptAs,
  );
  expect(kept.map((path) => readFileSync(path, "utf8"))).toEqual([
    '{"version":2}',
    '{"version":2}',
  ]);
});

test("a turn that may change nothing reads, but doesn't write", async () => {
  chats.get("one")!.turns[0]!.executionMode = "plan";
  const { call, send } = open();
  expect(await call("read_peer_chat", { chatId: "two" })).toMatchObject({ title: "Chat two" });
  await expect(send({})).rejects.toMatchObject({ status: 403, code: "peer_read_only" });
});
