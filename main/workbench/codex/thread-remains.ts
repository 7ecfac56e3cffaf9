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
    const entries = await entriesOf(home);
    const databases = entries.filter(({ name }) => name.endsWith(".sqlite"));
    // That of the tool's state comes first: it knows the helpers.
    const names = databases.map(({ name }) => name).toSorted((a, b) => rank(a) - rank(b));
    const ids = await eraseRows(
      names.map((name) => join(home, name)),
      threadIds,
    );
    await removeTitles(join(home, "session_index.jsonl"), ids);
    for (const entry of entries) {
      const mayHold = entry.isDirectory() && !withoutChats.has(entry.name);
      if (mayHold) await removeNamed(join(home, entry.name), ids);
    }
  }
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

/** Gives the threads with those of their helpers. A thread of its own does the work: a large database takes seconds. */
async function eraseRows(
  paths: readonly string[],
  threadIds: readonly string[],
): Promise<readonly string[]> {
  if (paths.length === 0) return threadIds;
  const reader = createRequire(import.meta.url).resolve("libsql");
  const thread = new Worker(script, { eval: true });
  thread.unref();
  let known = threadIds;
  try {
    for (const path of paths) {
      thread.postMessage({ reader, path, threadIds: known } satisfies ErasingOrder, []);
      const [answer] = (await once(thread, "message")) as [ErasingAnswer];
      if ("error" in answer) throw new Error(`${path} still holds a deleted chat: ${answer.error}`);
      known = answer.threadIds;
    }
    return known;
  } finally {
    await thread.terminate();
  }
}
