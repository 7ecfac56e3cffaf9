import { type FSWatcher, lstatSync, watch } from "node:fs";
import { join, sep } from "node:path";
import { listFolder } from "@zundra/system/list-folder";
import { inBackground } from "../in-background.ts";

export interface FolderEvents {
  /** Something is different at the path, which has the system's separators; nothing where nobody knows. */
  changed: (path: string | undefined) => void;
  /** Nobody watches any more. */
  failed: () => void;
}

/** Tells by its name whether nobody needs to know what changes in a folder. */
export type IsLeftOut = (name: string) => boolean;

/**
 * Tells what changes in a folder and all below it, until the function that comes back is called. Where each folder has
 * to be watched by itself, some are left out.
 */
export function watchFolders(root: string, events: FolderEvents, isLeftOut: IsLeftOut): () => void {
  if (process.platform === "linux") return new FolderWatchers(root, events, isLeftOut).start();
  const options = { recursive: true, persistent: false };
  const watcher = watch(root, options, (_event, path) => events.changed(path ?? undefined));
  watcher.on("error", () => {
    watcher.close();
    events.failed();
  });
  return () => watcher.close();
}

/**
 * Linux tells of one folder at a time. Node would watch each file besides, for which large projects have too many.
 */
class FolderWatchers {
  readonly #root: string;
  readonly #events: FolderEvents;
  readonly #isLeftOut: IsLeftOut;
  /** By their paths below the root. */
  readonly #watchers = new Map<string, FSWatcher>();
  #isOver = false;

  constructor(root: string, events: FolderEvents, isLeftOut: IsLeftOut) {
    this.#root = root;
    this.#events = events;
    this.#isLeftOut = isLeftOut;
  }

  start(): () => void {
    inBackground(this.#watchAll());
    return () => this.#stop();
  }

  async #watchAll(): Promise<void> {
    await this.#watch("");
    // Until now, some of it could change unseen.
    if (!this.#isOver) this.#events.changed(undefined);
  }

  #stop(): void {
    this.#isOver = true;
    for (const watcher of this.#watchers.values()) watcher.close();
    this.#watchers.clear();
  }

  async #watch(path: string): Promise<void> {
    if (this.#isOver || this.#watchers.has(path)) return;
    const place = join(this.#root, path);
    try {
      const watcher = watch(place, { persistent: false }, (event, name) => {
        this.#events.changed(join(path, name ?? ""));
        if (event === "rename" && name) this.#look(join(path, name), name);
      });
      watcher.on("error", () => this.#forget(path));
      this.#watchers.set(path, watcher);
      // Of a repository's own folder, its first level tells of every commit.
      if (path === ".git") return;
      for (const entry of await listFolder(place)) {
        const isWatched = !this.#isLeftOut(entry.name) || join(path, entry.name) === ".git";
        if (entry.isDirectory() && isWatched) await this.#watch(join(path, entry.name));
      }
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      // A folder that has gone or is closed to us says nothing about the others.
      if (path !== "" && code !== "ENOSPC" && code !== "EMFILE") this.#forget(path);
      else if (!this.#isOver) {
        this.#stop();
        this.#events.failed();
      }
    }
  }

  /** An entry has come, gone or been replaced. */
  #look(path: string, name: string): void {
    if (this.#watchers.has(path)) this.#forget(path);
    if (this.#isLeftOut(name) || !isFolder(join(this.#root, path))) return;
    // What was written there until all of it is watched, nobody has told.
    inBackground(this.#watch(path).then(() => this.#isOver || this.#events.changed(path)));
  }

  #forget(path: string): void {
    for (const [known, watcher] of this.#watchers) {
      if (known !== path && !known.startsWith(path + sep)) continue;
      watcher.close();
      this.#watchers.delete(known);
    }
  }
}

function isFolder(path: string): boolean {
  try {
    return lstatSync(path).isDirectory();
  } catch {
    // It has gone, or the folder around it is something else by now.
    return false;
  }
}
