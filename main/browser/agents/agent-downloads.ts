import { createHash, randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";

/** A file that an agent's page has saved. */
export interface DownloadRecord {
  workspacePath: string;
  fileName: string;
  size: number;
  mimeType: string;
  sha256: string;
}

/** File systems take no longer names. */
const mostBytes = 240;

/** Gives the folder for what the agents of a workspace download. */
export async function downloadsFolder(workspace: string): Promise<string> {
  const folder = join(await realpath(workspace), "downloads");
  await mkdir(folder, { recursive: true, mode: 0o700 });
  if ((await realpath(folder)) !== folder) {
    throw new Error("The workspace download directory must not be a symbolic link.");
  }
  return folder;
}

/** What a page saves while an agent works in it. */
export class AgentDownloads {
  readonly #running = new Map<string, { name: string; end: () => void; ended: Promise<void> }>();
  #finished: DownloadRecord[] = [];

  /** Where a file that begins to come is to go. */
  begin(folder: string, suggested: string): string {
    const name = downloadName(suggested);
    const path = join(folder, `${randomUUID().slice(0, 8)}-${name}`);
    let end!: () => void;
    const ended = new Promise<void>((resolve) => (end = resolve));
    this.#running.set(path, { name, end, ended });
    return path;
  }

  /** Fails when there is no whole file. */
  async end(path: string, type: string, completed: boolean): Promise<void> {
    const running = this.#running.get(path);
    if (!running) return;
    try {
      if (!completed) throw new Error("Browser download interrupted.");
      const { size } = await stat(path);
      const hash = createHash("sha256");
      for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer);
      const { name: fileName } = running;
      const [mimeType = ""] = type.split(";");
      const sha256 = hash.digest("hex");
      this.#finished.push({ workspacePath: path, fileName, size, mimeType, sha256 });
    } finally {
      this.#running.delete(path);
      running.end();
    }
  }

  get isRunning(): boolean {
    return this.#running.size > 0;
  }

  /** Resolves when none of those is under way any more that are now. */
  async settled(): Promise<void> {
    await Promise.all([...this.#running.values()].map(({ ended }) => ended));
  }

  /** Each file is told once. */
  take(): DownloadRecord[] {
    const finished = this.#finished;
    this.#finished = [];
    return finished;
  }

  /** The page has gone: nobody tells any more how its files end. */
  stop(): void {
    for (const { end } of this.#running.values()) end();
    this.#running.clear();
  }
}

function downloadName(suggested: string): string {
  // eslint-disable-next-line no-control-regex
  let name = suggested.replace(/[\u0000-\u001f\\/:]/g, "_").slice(0, 180);
  while (Buffer.byteLength(name) > mostBytes) name = name.slice(0, -1);
  return name || "download";
}
