import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { connectedSubscription } from "../../../tests/doubles/google-subscription.ts";
import { LinkedSessions } from "./linked-sessions.ts";
import type { LinkedTurn } from "./linked-turn.ts";
import { ZundraSubscriptionToolClient } from "./tool-client.ts";

const identity = { uid: "ana", chatId: "cloud-1" };

const noMailbox = () => Promise.reject(new Error("Peer mailbox request failed."));

test("turns of a chat in the cloud go on with one conversation, one after the other", async (context) => {
  const { double, root, account, engine } = await connectedSubscription(context);
  double.set({
    scripts: [
      { prompt: "Hello", steps: [{ thought: "Who is it?", text: "Hi." }] },
      { prompt: "And now?", steps: [{ text: "Still here." }] },
      {
        prompt: "Write it",
        steps: [
          { calls: [{ name: "write_file", args: { TargetFile: "a.txt", CodeContent: "a" } }] },
          { text: "Written." },
        ],
      },
    ],
  });
  const client = new ZundraSubscriptionToolClient({ account, engine });
  const onThought = vi.fn<(text: string) => void>();
  const onDelta = vi.fn<(text: string) => void>();
  const onItem = vi.fn<LinkedTurn["onItem"]>();
  const turn = (prompt: string, more: Partial<LinkedTurn> = {}): LinkedTurn => ({
    sessionIdentity: identity,
    accountId: account.identity() ?? "",
    prompt,
    selected: { effort: "low" },
    permission: "ask",
    onDelta,
    onThought,
    onItem,
    ...more,
  });
  const files = [{ name: "..\\notes\\plan.txt", bytes: Buffer.from("a plan") }];
  const first = client.linkedStreamChat(turn("Hello", { files }));
  await expect(client.linkedStreamChat(turn("Hello"))).rejects.toThrow("subscription_session_busy");
  expect(await first).toEqual({ text: "Hi.", model: "gemini-4-hydrogen" });
  expect([onThought, onDelta].map((heard) => heard.mock.calls)).toEqual([
    [["Who is it?"]],
    [["Hi."]],
  ]);
  expect(await client.linkedStreamChat(turn("And now?"))).toMatchObject({ text: "Still here." });
  const resumed = double
    .record("received")
    .map(({ message }) => message as { method?: string } | undefined)
    .filter((message) => message?.method === "session/resume");
  expect(resumed).toHaveLength(1);

  // In the user's own folder nothing is written that the user has not allowed.
  const folder = mkdtempSync(join(tmpdir(), "zundra-project-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const confirmTool = vi.fn<NonNullable<LinkedTurn["confirmTool"]>>().mockResolvedValueOnce(false);
  const there = { localCwd: folder, confirmTool, peerBoundary: noMailbox };
  await client.linkedStreamChat(turn("Write it", there));
  expect(readdirSync(folder)).toEqual([]);
  confirmTool.mockResolvedValueOnce(true);
  const written = await client.linkedStreamChat(turn("Write it", there));
  expect(written).toMatchObject({ text: "Written." });
  expect(readdirSync(folder)).toEqual(["a.txt"]);
  expect(onItem).toHaveBeenCalledWith(expect.objectContaining({ type: "fileChange" }));

  await client.forgetLinkedChat(identity.uid, identity.chatId);
  expect(readdirSync(join(root, "runtime/zundra/acp/1.5.9"))).toEqual([]);
});

test("only conversations of late are kept, and none whose record is damaged or was open to others", async () => {
  const root = mkdtempSync(join(tmpdir(), "zundra-linked-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  mkdirSync(join(root, "runtime/zundra/acp"), { recursive: true });
  let now = 1_000_000;
  const sessions = new LinkedSessions({ root, clock: { now: () => now } });
  const open = (chatId: string) =>
    sessions.acquire({ uid: "ana", chatId, accountId: "a".repeat(24), version: "1.5.9" });
  const folder = join(root, "runtime/linked-subscription-sessions");
  const running = await open("running");
  for (let index = 0; index < 33; index += 1) {
    now += 1;
    await (await open(`chat-${index}`)).release("session");
  }
  // The oldest runs, so it stays beside the newest.
  expect(readdirSync(folder)).toHaveLength(33);
  now += 31 * 60_000;
  await running.release("one");
  const names = readdirSync(folder);
  expect(names).toHaveLength(1);
  const again = await open("running");
  expect(again).toMatchObject({ sessionId: "one", cwd: running.cwd });
  await again.release();

  const { helperId } = await open("damaged").then(async (lease) => {
    await lease.release();
    return lease;
  });
  mkdirSync(join(root, "runtime/zundra/acp/1.5.9", helperId), { recursive: true });
  const record = (name = "") => join(folder, name, "binding.json");
  chmodSync(record(names[0]), 0o644);
  writeFileSync(record(helperId.replace("substream-", "")), "");
  await (await open("another")).release();
  expect(readdirSync(folder)).toHaveLength(1);
  expect(readdirSync(join(root, "runtime/zundra/acp/1.5.9"))).toEqual([]);
});
