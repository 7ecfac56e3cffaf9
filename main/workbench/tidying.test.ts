import { existsSync, mkdirSync, readdirSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ScriptedRuntime } from "../../tests/doubles/scripted-runtime.ts";
import { testWorkbench } from "../../tests/doubles/test-workbench.ts";
import { removeOlderRuntimes } from "./provisioning/older-runtimes.ts";

const dayMs = 24 * 60 * 60_000;

/** Makes it as old as that. */
function age(path: string, days: number): string {
  const time = new Date(Date.now() - days * dayMs);
  utimesSync(path, time, time);
  return path;
}

test("what no record has named for a week goes, and nothing else", async () => {
  const { workbench, root, problems, close } = testWorkbench(new ScriptedRuntime());
  const { chats, checkpoints, files, store, queue, tidying } = workbench;
  const chat = chats.create();
  const given = ["unused", "new", "waiting", "told"].map((name) => ({
    name: `${name}.txt`,
    bytes: Buffer.from(name),
  }));
  const attachments = await files.attachments.attach(chat.id, given);
  const [, , waiting, told] = attachments;
  for (const { path, name } of attachments) age(path, name === "new.txt" ? 6 : 8);
  queue.enqueue({ chatId: chat.id, text: "Next", attachments: [waiting!] });

  const contents = await Promise.all(
    ["gone", "new", "named", "again"].map((text) => checkpoints.blobs.writeBlob(Buffer.from(text))),
  );
  const [gone, fresh, named, again] = contents.map((hash) => checkpoints.blobs.blobPath(hash));
  for (const path of contents.map((hash) => checkpoints.blobs.blobPath(hash))) age(path, 8);
  age(fresh!, 6);
  await checkpoints.blobs.writeBlob(Buffer.from("again"));
  const item = { id: "i", type: "userMessage", attachments: [told], hash: contents[2] };
  chat.turns.push({ id: "t", status: "completed", startedAt: "", items: [item] } as never);
  store.changed(chat);

  const copy = join(root, "runtime/checkpoints/1-to-2");
  mkdirSync(copy, { recursive: true });
  age(copy, 8);
  await tidying.tidy();
  expect(attachments.map(({ path }) => existsSync(path))).toEqual([false, true, true, true]);
  expect([gone, fresh, named, again].map((path) => existsSync(path!))).toEqual([
    false,
    true,
    true,
    true,
  ]);
  expect(existsSync(copy)).toBe(false);
  expect(problems).toEqual([]);
  await close();
});

test("an agent's earlier version stays until the present one has been there for a week", async () => {
  const { root, close } = testWorkbench(new ScriptedRuntime());
  const versions = ["codex-1.0.0-linux", "codex-2.0.0-linux", "claude-1.0.0-linux"];
  for (const name of versions) mkdirSync(join(root, "agents", name), { recursive: true });
  const present = join(root, "agents", "codex-2.0.0-linux");
  const left = async () => {
    await removeOlderRuntimes(present, /^codex-\d/, Date.now() - 7 * dayMs);
    return readdirSync(join(root, "agents")).toSorted();
  };
  expect(await left()).toEqual(versions.toSorted());
  age(present, 8);
  expect(await left()).toEqual(["claude-1.0.0-linux", "codex-2.0.0-linux"]);
  await close();
});
