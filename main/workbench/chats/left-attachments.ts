import { rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { mediaArtifactChatParts } from "../../files/runtime-paths.ts";
import { entriesOf } from "../../files/remove-named.ts";
import { isUuid } from "../uuid.ts";
import type { ChatStore } from "./chat-store.ts";
import { removeNamedInRecords } from "./named-in-records.ts";

type Store = Pick<ChatStore, "directory" | "flush" | "summaries" | "summary">;

/** Removes files of deleted chats: at once, or with the last chat that was copied from them. */
export async function removeFilesOfDeleted(
  root: string,
  store: Store,
  deleted: readonly { id: string }[],
): Promise<void> {
  const inherited = new Set(
    store.summaries(true).flatMap((chat) => chat.inheritedAttachmentRoots ?? []),
  );
  // Others were left by chats that went earlier, for copies of theirs.
  const left = (await entriesOf(store.directory)).map(({ name }) => name).filter(isUuid);
  for (const id of new Set([...deleted.map((chat) => chat.id), ...left])) {
    const folder = join(store.directory, id);
    if (store.summary(id) || inherited.has(join(folder, "attachments"))) continue;
    // One that can't be read is in no list, and its file is kept.
    const names = (await entriesOf(folder)).map(({ name }) => name);
    if (names.some((name) => name.startsWith("chat."))) continue;
    for (const path of [folder, join(root, ...mediaArtifactChatParts(id))]) {
      await rm(path, { recursive: true, force: true });
    }
  }
}

/** Removes attachments that were taken away again, and that nothing has named since `before`. */
export async function removeUnusedAttachments(
  root: string,
  store: Store,
  before: number,
): Promise<void> {
  const paths = new Map<string, string>();
  for (const { id } of store.summaries(true)) {
    const folder = join(store.directory, id, "attachments");
    for (const { name } of await entriesOf(folder)) {
      const path = join(folder, name);
      const fileId = name.slice(0, 36);
      if (isUuid(fileId) && (await stat(path)).mtimeMs < before) paths.set(fileId, path);
    }
  }
  const unnamed = new Set(paths.keys());
  if (unnamed.size === 0) return;
  await store.flush();
  await removeNamedInRecords(root, unnamed);
  for (const id of unnamed) await rm(paths.get(id) ?? "", { force: true });
}
