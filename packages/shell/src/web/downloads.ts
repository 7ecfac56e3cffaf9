import { copyFile, mkdir, rename, rm } from "node:fs/promises";
import { existsSync } from "node:fs";
import { dirname, extname, join, parse } from "node:path";
import type { ProtocolEvent, Session } from "../browser/connection.ts";
import { typeOf } from "../page/page-files.ts";
import type { WebDownload } from "../views.ts";

interface Options {
  browser: Session;
  /** Where files grow. */
  folder: string;
  /** Of the user, for what nobody wants elsewhere. */
  downloadsFolder: string;
  /** Tells which page a download belongs to, where it shall go, and how it ended. */
  find(frameId: string): DownloadOwner | undefined;
}

export interface DownloadOwner {
  targetOf(download: WebDownload): string | false | undefined;
  ended(download: WebDownload & { path: string; completed: boolean }): void;
}

interface Running {
  download: WebDownload;
  path: string;
  owner: DownloadOwner | undefined;
}

/** Brings what pages download to where it belongs. */
export class Downloads {
  readonly #options: Options;
  readonly #running = new Map<string, Running>();
  /** Where files are about to be. */
  readonly #taken = new Set<string>();
  #begun: Promise<unknown> | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  /** From now on the browser leaves all downloads to us. */
  begin(): Promise<unknown> {
    this.#begun ??= this.#begin();
    return this.#begun;
  }

  read({ method, params }: ProtocolEvent): void {
    const guid = String(params.guid);
    if (method === "Browser.downloadWillBegin") {
      const owner = this.#options.find(String(params.frameId));
      const name = cleanName(String(params.suggestedFilename));
      const download = { name, type: typeOf(name), address: String(params.url) };
      const target = owner?.targetOf(download);
      if (target === false) this.#options.browser.tell("Browser.cancelDownload", { guid });
      else {
        const path = target ?? this.#freeName(join(this.#options.downloadsFolder, name));
        this.#taken.add(path);
        this.#running.set(guid, { download, path, owner });
      }
    }
    if (method === "Browser.downloadProgress" && params.state !== "inProgress") {
      const running = this.#running.get(guid);
      this.#running.delete(guid);
      if (running) void this.#finish(guid, running, params.state === "completed");
    }
  }

  async #begin(): Promise<void> {
    const { browser, folder } = this.#options;
    // A browser that was killed has left some.
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await browser.send("Browser.setDownloadBehavior", {
      behavior: "allowAndName",
      downloadPath: folder,
      eventsEnabled: true,
    });
  }

  async #finish(guid: string, { download, path, owner }: Running, isWhole: boolean): Promise<void> {
    const file = join(this.#options.folder, guid);
    let completed = false;
    try {
      if (isWhole) {
        await mkdir(dirname(path), { recursive: true });
        // Between two disks nothing can be renamed.
        await rename(file, path).catch(() => copyFile(file, path));
        completed = true;
      }
    } catch (error) {
      console.error(error);
    } finally {
      this.#taken.delete(path);
      await rm(file, { force: true }).catch(() => {});
    }
    owner?.ended({ ...download, path, completed });
  }

  #freeName(path: string): string {
    const { dir, name } = parse(path);
    let free = path;
    for (let count = 1; existsSync(free) || this.#taken.has(free); count += 1) {
      free = join(dir, `${name} (${count})${extname(path)}`);
    }
    return free;
  }
}

/** A site names files, but not folders. */
const cleanName = (name: string) => name.replace(/[\p{Cc}\\/:]/gu, "_").slice(-180) || "download";
