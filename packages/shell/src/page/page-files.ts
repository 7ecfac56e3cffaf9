import { readFile, realpath } from "node:fs/promises";
import { extname, join, resolve, sep } from "node:path";

/**
 * The origin of the program's pages. It exists in our browser alone: no name server knows it, and
 * what a page asks of it is answered by the main process.
 */
export const pageOrigin = "https://app.zundra.invalid";

const types: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".gif": "image/gif",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".map": "application/json; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".mp3": "audio/mpeg",
  ".mp4": "video/mp4",
  ".otf": "font/otf",
  ".pdf": "application/pdf",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ttf": "font/ttf",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".webm": "video/webm",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};

export const typeOf = (path: string): string =>
  types[extname(path).toLowerCase()] ?? "application/octet-stream";

export interface ServedFile {
  type: string;
  data: Buffer;
}

/** Pages and what belongs to them, in folders that have a name each: `/<name>/path/in/folder`. */
export class PageFiles {
  readonly #folders: (readonly [name: string, folder: string])[];

  constructor(folders: Readonly<Record<string, string>>) {
    this.#folders = Object.entries(folders).map(([name, folder]) => [name, resolve(folder)]);
  }

  /** Another folder, also while pages are shown. What has a name once keeps it. */
  add(name: string, folder: string): void {
    if (!this.#folders.some(([other]) => other === name))
      this.#folders.push([name, resolve(folder)]);
  }

  addressOf(file: string, query: Readonly<Record<string, string>> = {}): string {
    const path = resolve(file);
    const served = this.#folders.find(([, folder]) => path.startsWith(folder + sep));
    if (!served) throw new Error(`${file} is in no folder with pages.`);
    const [name, folder] = served;
    const steps = [name, ...path.slice(folder.length + 1).split(sep)];
    const address = new URL(`${pageOrigin}/${steps.map(encodeURIComponent).join("/")}`);
    address.search = new URLSearchParams(query).toString();
    return address.href;
  }

  /** The file behind an address. Nothing where the address leads out of the folders. */
  fileOf(address: string): string | undefined {
    if (!URL.canParse(address) || new URL(address).origin !== pageOrigin) return undefined;
    const [, name, ...steps] = new URL(address).pathname.split("/");
    const served = this.#folders.find(([served]) => served === name);
    if (!served || steps.length === 0) return undefined;
    const [, folder] = served;
    try {
      const file = join(folder, ...steps.map(decodeURIComponent));
      return file.startsWith(folder + sep) && !file.includes("\0") ? file : undefined;
    } catch {
      return undefined;
    }
  }

  /** Nothing where there is no such file, or a link leads out of its folder. */
  async read(address: string): Promise<ServedFile | undefined> {
    const file = this.fileOf(address);
    const folder = this.#folders.find(([, folder]) => file?.startsWith(folder + sep))?.[1];
    if (!file || !folder) return undefined;
    try {
      const [real, realFolder] = await Promise.all([realpath(file), realpath(folder)]);
      if (!real.startsWith(realFolder + sep)) return undefined;
      return { type: typeOf(file), data: await readFile(real) };
    } catch {
      return undefined;
    }
  }
}
