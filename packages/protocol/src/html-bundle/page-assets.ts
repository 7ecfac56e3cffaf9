import type { FilePreview } from "../records/files.ts";

/** Reads a file beside the page. */
export type ReadAsset = (path: string) => Promise<FilePreview>;

const MiB = 1024 * 1024;
const most = { files: 64, bytes: 8 * MiB, image: 4 * MiB } as const;

const nowhere = "https://files.invalid/";

/** Where the references of a file are resolved. It is never asked. */
export function placeOf(path: string): string {
  const names = path.replaceAll("\\", "/").replace(/^\/+/, "").split("/");
  return nowhere + names.map(encodeURIComponent).join("/");
}

/** Which file a reference in a file means; nothing where it leads out of the project. */
export function referencedPath(reference: string, from: string): string | undefined {
  const text = reference.trim();
  if (!text || /^(?:[a-z][a-z\d+.-]*:|\/\/|#)/i.test(text)) return undefined;
  try {
    const { origin, pathname } = new URL(text, placeOf(from));
    return nowhere.startsWith(origin) ? decodeURIComponent(pathname.slice(1)) : undefined;
  } catch {
    return undefined;
  }
}

/** The files that a page may take into itself: few, small, and each read once. */
export class PageAssets {
  readonly pathOf = referencedPath;
  readonly #read: ReadAsset;
  readonly #files = new Map<string, Promise<FilePreview | undefined>>();
  readonly #taken = new Map<string, FilePreview | undefined>();
  #bytes = 0;

  constructor(read: ReadAsset) {
    this.#read = read;
  }

  /** Several at once, since each takes its time. */
  readAhead(paths: readonly string[]): void {
    for (const path of paths) void this.#file(path);
  }

  async text(path: string | undefined): Promise<string | undefined> {
    const file = await this.#take(path);
    return file?.kind === "text" && !file.truncated && file.content ? file.content : undefined;
  }

  /** As a `data:` address. */
  async image(path: string | undefined): Promise<string | undefined> {
    const file = await this.#take(path);
    if (file?.kind !== "image" || file.size > most.image) return undefined;
    return file.dataUrl && /^data:image\/[^"]*$/.test(file.dataUrl) ? file.dataUrl : undefined;
  }

  async #take(path: string | undefined): Promise<FilePreview | undefined> {
    if (path === undefined || this.#bytes > most.bytes) return this.#taken.get(path ?? "");
    if (this.#taken.has(path)) return this.#taken.get(path);
    const file = await this.#file(path);
    this.#bytes += file?.size ?? 0;
    const taken = this.#bytes > most.bytes ? undefined : file;
    this.#taken.set(path, taken);
    return taken;
  }

  #file(path: string): Promise<FilePreview | undefined> {
    const known = this.#files.get(path);
    if (known || this.#files.size >= most.files) return known ?? Promise.resolve(undefined);
    const file = this.#read(path).catch(() => undefined);
    this.#files.set(path, file);
    return file;
  }
}
