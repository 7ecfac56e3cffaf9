import {
  closeSync,
  constants,
  fsync,
  fsyncSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import { freeElsewhere } from "@zundra/system/free-elsewhere";

const appendingWithoutFollowing =
  constants.O_APPEND | constants.O_CREAT | constants.O_WRONLY | (constants.O_NOFOLLOW ?? 0);

/**
 * What is newer than a large file, as lines in small files beside it: adding a line costs next to nothing,
 * however large the file is. While the file itself is written anew, lines go on into the next small file.
 */
export class NewerLines {
  readonly #folder: string;
  readonly #start: string;
  /** The small files by number, with their sizes. */
  #files: Map<number, number> | undefined;

  /** `path` is the large file's: "chat.json" has its lines in "chat.newer-1.jsonl" and so on. */
  constructor(path: string) {
    this.#folder = dirname(path);
    this.#start = basename(path).replace(/json$/, "newer-");
  }

  /** Bytes in all lines. */
  get size(): number {
    return [...this.#known().values()].reduce((sum, size) => sum + size, 0);
  }

  /** The small files that hold lines. */
  get paths(): string[] {
    return this.#written().map((number) => this.#path(number));
  }

  /** Reads all lines at once, and parses one after the other, oldest first. */
  read(): Generator<unknown, void, void> {
    return parseLines(this.#written().map((number) => readFileSync(this.#path(number), "utf8")));
  }

  /** As `read`, but the newest first. */
  *readBackwards(): Generator<unknown, void, void> {
    for (const number of this.#written().toReversed()) {
      let text = readFileSync(this.#path(number), "utf8");
      while (text !== "") {
        const start = text.lastIndexOf("\n");
        yield* parseLines([text.slice(start + 1)]);
        text = text.slice(0, Math.max(start, 0));
      }
    }
  }

  /** With `flush`, the line is safe from a power cut before this returns. */
  add(line: string, flush: boolean): void {
    const files = this.#known();
    const number = Math.max(1, ...files.keys());
    const file = openSync(this.#path(number), appendingWithoutFollowing, 0o600);
    // On a line of its own, also after one that was cut.
    const bytes = Buffer.from(`\n${line}`);
    files.set(number, (files.get(number) ?? 0) + bytes.length);
    try {
      writeFileSync(file, bytes);
      if (flush) fsyncSync(file);
    } finally {
      closeSync(file);
    }
  }

  /** Makes all lines safe from a power cut. */
  async flush(): Promise<void> {
    for (const number of this.#written()) {
      const file = openSync(this.#path(number), constants.O_RDWR);
      try {
        await promisify(fsync)(file);
      } finally {
        closeSync(file);
      }
    }
  }

  /** To be called when the large file begins to be written; what comes back, when it is in place. */
  renew(): () => void {
    const files = this.#known();
    const older = [...files.keys()];
    if (older.length > 0) files.set(Math.max(...older) + 1, 0);
    return () => {
      for (const number of older) {
        const path = this.#path(number);
        freeElsewhere(path, () => rmSync(path, { force: true }));
        files.delete(number);
      }
    };
  }

  #known(): Map<number, number> {
    this.#files ??= new Map(this.#find());
    return this.#files;
  }

  #written(): number[] {
    return [...this.#known()].flatMap(([number, size]) => (size > 0 ? number : []));
  }

  #find(): [number, number][] {
    return listFolder(this.#folder)
      .filter((name) => name.startsWith(this.#start) && name.endsWith(".jsonl"))
      .map((name) => Number.parseInt(name.slice(this.#start.length), 10))
      .filter((number) => number > 0)
      .toSorted((a, b) => a - b)
      .map((number) => [number, lstatSync(this.#path(number)).size]);
  }

  #path(number: number): string {
    return join(this.#folder, `${this.#start}${number}.jsonl`);
  }
}

function listFolder(path: string): string[] {
  try {
    return readdirSync(path);
  } catch {
    return [];
  }
}

function* parseLines(texts: readonly string[]): Generator<unknown, void, void> {
  for (const line of texts.flatMap((text) => text.split("\n"))) {
    try {
      yield JSON.parse(line);
    } catch {
      // Empty, or cut when the program ended.
    }
  }
}
