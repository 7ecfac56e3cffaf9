import { createReadStream } from "node:fs";
import { join } from "node:path";
import { nextStep } from "@zundra/system/steps";
import { entriesOf } from "../../files/remove-named.ts";

/** Hashes of contents, and ids. */
const names = /[0-9a-f]{64}|[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g;
const longestName = 64;

/**
 * Takes out of `left` all that a chat, a draft, a waiting message or a turn under way names. Their files are read as
 * plain text, so that damaged ones, and those that were kept aside, count, too.
 */
export async function removeNamedInRecords(root: string, left: Set<string>): Promise<void> {
  for await (const path of recordsBelow(root)) {
    if (left.size === 0) return;
    let end = "";
    for await (const part of createReadStream(path, { encoding: "latin1" })) {
      await nextStep();
      const text = end + (part as string);
      for (const [name] of text.matchAll(names)) left.delete(name);
      end = text.slice(-longestName);
    }
  }
}

async function* recordsBelow(root: string): AsyncGenerator<string> {
  const chats = (await entriesOf(join(root, "chats"))).filter((entry) => entry.isDirectory());
  const folders = [
    root,
    join(root, "checkpoints", "running"),
    join(root, "checkpoints", "restoring"),
    ...chats.map(({ name }) => join(root, "chats", name)),
  ];
  for (const folder of folders) {
    for (const entry of await entriesOf(folder)) {
      if (entry.isFile() && /\.jsonl?$/.test(entry.name)) yield join(folder, entry.name);
    }
  }
}
