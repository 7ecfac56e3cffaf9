import { once } from "node:events";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { replaceFile } from "@zundra/system/replace-file";
import { entriesOf, removeNamed } from "../../files/remove-named.ts";
import type { ErasingAnswer, ErasingOrder } from "./erasing-thread.ts";
import script from "./erasing-thread.ts?script";

/** Below a home: the copy that the tool runs from, and what nobody writes chats into. */
const withoutChats = new Set([".engine-bundle", "guard", "skills"]);

/**
 * Removes all that the Codex tools have kept of threads and of their helpers': files, and rows of their databases. A
 * tool may run meanwhile, but not work in these threads. Each version has a home, and an update leaves a copy of one.
 */
export async function eraseThreads(root: string, threadIds: readonly string[]): Promise<void> {
  for (const home of await homesBelow(root)) {
    let ids = threadIds;
    await inDatabases(home, async (ask) => {
      ids = await ask(ids);
    });
    await removeTitles(join(home, "session_index.jsonl"), ids);
    for (const entry of await entriesOf(home)) {
      const mayHold = entry.isDirectory() && !withoutChats.has(entry.name);
      if (mayHold) await removeNamed(join(home, entry.name), ids);
    }
  }
}

/** Overwrites what erased threads have left in the databases' pages. Large ones take seconds, and no tool writes then. */
export async function overwriteErased(root: string): Promise<void> {
  for (const home of await homesBelow(root)) await inDatabases(home, (ask) => ask());
}

/** A running tool does it by itself. */
async function removeTitles(path: string, threadIds: readonly string[]): Promise<void> {
  if (!existsSync(path)) return;
  const lines = (await readFile(path, "utf8")).split("\n");
  const kept = lines.filter((line) => !threadIds.some((id) => line.includes(id)));
  if (kept.length < lines.length) replaceFile(path, kept.join("\n"));
}

const rank = (name: string) => (name.startsWith("state") ? 0 : 1);

async function homesBelow(root: string): Promise<string[]> {
  const runtime = join(root, "runtime");
  const below = async (folder: string, ...names: string[]) =>
    (await entriesOf(join(runtime, folder))).map(({ name }) =>
      join(runtime, folder, name, ...names),
    );
  return [
    join(runtime, "codex"),
    join(runtime, "codex-native"),
    ...(await below("codex-engines", "runtime", "codex")),
    ...(await below("codex-engines", "runtime", "codex-native")),
    ...(await below("checkpoints", "codex")),
  ];
}

/** Has a thread of its own work in one database after the other: that would hold up the program. */
async function inDatabases(
  home: string,
  work: (ask: (threadIds?: readonly string[]) => Promise<string[]>) => Promise<unknown>,
): Promise<void> {
  const names = (await entriesOf(home)).map(({ name }) => name);
  const databases = names.filter((name) => name.endsWith(".sqlite"));
  if (databases.length === 0) return;
  const reader = createRequire(import.meta.url).resolve("libsql");
  const thread = new Worker(script, { eval: true });
  thread.unref();
  try {
    // That of the tool's state comes first: it knows the helpers.
    for (const name of databases.toSorted((a, b) => rank(a) - rank(b))) {
      const path = join(home, name);
      await work(async (threadIds) => {
        const order: ErasingOrder = { reader, path, ...(threadIds && { threadIds }) };
        thread.postMessage(order, []);
        const [answer] = (await once(thread, "message")) as [ErasingAnswer];
        if ("threadIds" in answer) return answer.threadIds;
        throw new Error(`${path} still holds a deleted chat: ${answer.error}`);
      });
    }
  } finally {
    await thread.terminate();
  }
}
