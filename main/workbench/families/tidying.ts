import { rm } from "node:fs/promises";
import { dirname } from "node:path";
import { settlesWithin } from "@zundra/system/limits";
import { removeUnnamedContents } from "../checkpoints/unnamed-contents.ts";
import type { Eraser } from "../chats/chat-remains.ts";
import { removeFilesOfDeleted, removeUnusedAttachments } from "../chats/left-attachments.ts";
import { removeFromOldForm } from "../chats/disk/chat-index.ts";
import { removeNamedInRecords } from "../chats/named-in-records.ts";
import { removeOldCheckpoints } from "../codex/runtime-version.ts";
import { Tidying } from "../tidying.ts";
import type { Families } from "../workbench.ts";
import type { Family } from "./family.ts";

/** The program doesn't wait longer for its end: the next start goes on. */
const patienceMs = 3000;

/** What deleted chats leave, and what has been of no use for a week. */
export const tidyingFamily: Family<"tidying"> = {
  make: {
    tidying: ({ options: { onProblem, clock }, turns }) =>
      new Tidying({ isBusy: () => turns.isAnyBusy, onProblem, clock }),
  },
  join(all) {
    const { options, chats, store, remains, turns, tidying, ending, workspaceDirectory } = all;
    const { root } = options;
    chats.addCompanion({ erase: (gone) => removeFilesOfDeleted(root, store, gone) });
    chats.addCompanion({ erase: (gone) => removeFromOldForm(root, gone) });
    chats.addCompanion({ erase: contentsOf(all) });
    chats.addCompanion({
      async erase(gone) {
        const folders = gone.flatMap((chat) => chat.folders);
        for (const folder of folders.filter((path) => dirname(path) === workspaceDirectory)) {
          await rm(folder, { recursive: true, force: true, maxRetries: 3 });
        }
      },
    });
    remains.keep((chatId) => store.summary(chatId) !== undefined);
    // Contents of files wait until nobody works with files.
    turns.onIdle(() => {
      if (!turns.isAnyBusy) void remains.erase();
    });
    tidying.add(() => remains.erase());
    tidying.add((before) => removeOldCheckpoints(root, before));
    tidying.add((before) => removeUnusedAttachments(root, store, before));
    tidying.add((before) => removeContents(all, ({ mtimeMs }) => mtimeMs < before));
    ending.add({
      stop: () => settlesWithin(Promise.all([tidying.stop(), remains.settled()]), patienceMs),
      resume: () => tidying.resume(),
    });
  },
};

/** Nobody knows which contents were a chat's: they go if no other names them, and they aren't older than the chat. */
const contentsOf =
  (all: Families): Eraser =>
  async (gone) => {
    const withTurns = gone.filter(({ sessions }) => sessions.length > 0);
    const began = Math.min(...withTurns.map(({ createdAt }) => Date.parse(createdAt)));
    return withTurns.length === 0 || removeContents(all, ({ mtimeMs }) => mtimeMs >= began);
  };

async function removeContents(
  { options: { root }, checkpoints, store, turns }: Families,
  isMeant: Parameters<typeof removeUnnamedContents>[1],
): Promise<boolean> {
  await store.flush();
  if (turns.isAnyBusy) return false;
  return removeUnnamedContents(checkpoints.blobs, isMeant, (hashes) =>
    removeNamedInRecords(root, hashes),
  );
}
