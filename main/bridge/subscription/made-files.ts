import { lstat, readdir, readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import type { MadeFile } from "../../cloud/workspace-tools.ts";
import { oneByOne } from "../../one-by-one.ts";

const MiB = 1024 * 1024;
const largest = 20 * MiB;
/** What fits into a message. */
const largestInline = 4.2 * MiB;

const types: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".avif": "image/avif",
  ".html": "text/html",
  ".htm": "text/html",
  ".svg": "image/svg+xml",
  ".wav": "audio/wav",
  ".mp3": "audio/mpeg",
  ".ogg": "audio/ogg",
  ".flac": "audio/flac",
  ".m4a": "audio/mp4",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
};

export interface MadeFilesOptions {
  /** Where the turn's tools leave them; there may be none. */
  folder: string;
  send: (file: MadeFile) => void;
  /** For those that fit into no message. Where it is missing they stay here. */
  publish?: ((file: MadeFile) => Promise<void>) | undefined;
}

/** Sends the cloud what a turn has made, each file once. */
export class MadeFiles {
  readonly #options: MadeFilesOptions;
  readonly #sent = new Set<string>();
  readonly #inOrder = oneByOne();
  readonly #uploads: Promise<void>[] = [];
  #failure: unknown;

  constructor(options: MadeFilesOptions) {
    this.#options = options;
  }

  /** Looks for new ones in the background. */
  look(): void {
    void this.#inOrder(() => this.#look().catch((error: unknown) => this.#fail(error)));
  }

  /** Settles when all are there. Fails with what went wrong with the first that isn't. */
  async sent(): Promise<void> {
    this.look();
    await this.#inOrder(() => undefined);
    await Promise.all(this.#uploads);
    if (this.#failure) throw this.#failure as Error;
  }

  #fail(error: unknown): void {
    this.#failure ??= error;
  }

  async #look(): Promise<void> {
    const { folder, send, publish } = this.#options;
    const names = await readdir(folder).catch(() => []);
    for (const name of names.filter((each) => !each.startsWith(".") && !this.#sent.has(each))) {
      const path = join(folder, name);
      const status = await lstat(path);
      if (!status.isFile() || status.size === 0) continue;
      if (status.size > largest && publish) throw new Error("subscription_artifact_too_large");
      const isInline = status.size <= largestInline;
      if (!isInline && (!publish || status.size > largest)) continue;
      this.#sent.add(name);
      const dataB64 = (await readFile(path)).toString("base64");
      const file = { relPath: `.zundra-artifacts/${name}`, mimeType: typeOf(name), dataB64 };
      if (isInline) send(file);
      else if (publish) this.#uploads.push(publish(file).catch((error) => this.#fail(error)));
    }
  }
}

function typeOf(name: string): string {
  const extension = extname(name).toLowerCase();
  if (extension === ".webm" && name.startsWith("gemini-audio-")) return "audio/webm";
  return types[extension] ?? "application/octet-stream";
}
