import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { moveOver } from "@zundra/system/replace-file";
import { StoredChat } from "./disk/stored-chat.ts";

const markOfDeleted = ".deleted";

/**
 * One folder for each chat, with all that belongs to it. These folders decide which chats there are; the
 * index only saves reading them.
 */
export class ChatFolders {
  readonly directory: string;

  constructor(root: string) {
    this.directory = join(root, "chats");
    mkdirSync(this.directory, { recursive: true, mode: 0o700 });
  }

  filesOf(id: string): StoredChat {
    return new StoredChat(this.directory, id);
  }

  attachments(id: string): string {
    return join(this.directory, id, "attachments");
  }

  /** The names of all folders, and the chats whose deletion was interrupted. */
  list(): { names: Set<string>; deleted: string[] } {
    const names = new Set(readdirSync(this.directory));
    const marks = [...names].filter((name) => name.endsWith(markOfDeleted));
    return { names, deleted: marks.map((name) => name.slice(0, -markOfDeleted.length)) };
  }

  /** Deletes the chat in one step, also if the program ends before `remove`. */
  markDeleted(id: string): void {
    const mark = this.#mark(id);
    try {
      moveOver(join(this.directory, id, "chat.json"), mark);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
      writeFileSync(mark, "", { mode: 0o600 });
    }
  }

  /** Removes what is left of a deleted chat. */
  remove(id: string, { keepAttachments }: { keepAttachments: boolean }): void {
    const folder = join(this.directory, id);
    const options = { recursive: true, force: true, maxRetries: 3 };
    if (!keepAttachments) rmSync(folder, options);
    else {
      const own = readdirSync(folder).filter((name) => name.startsWith("chat."));
      for (const name of own) rmSync(join(folder, name), options);
    }
    rmSync(this.#mark(id), { force: true });
  }

  #mark(id: string): string {
    return join(this.directory, id + markOfDeleted);
  }
}
