import { realpath } from "node:fs/promises";
import { join, relative } from "node:path";
import type { CodeSearchResult } from "@zundra/protocol/records/files";
import { withLimits } from "@zundra/system/limits";
import { isInside } from "../../files/inside.ts";
import { filesAtOnce, searchLimits, type SearchOrder, type Visit } from "./folder-visit.ts";
import { SearchThreads } from "./search-threads.ts";

const longestQuery = 1000;
const timeMs = 2500;
const mostFiles = 10_000;

const threads = new SearchThreads();

/**
 * Finds the lines that hold a text, or match an expression, in the files below some folders. It reads
 * no links, nothing that was built or fetched, and no file that may hold keys. What it has found by the
 * time one of its limits is reached is the result, and is marked as partial.
 */
export async function searchCode(
  roots: readonly string[],
  query: string,
  isExpression = false,
  signal?: AbortSignal,
): Promise<CodeSearchResult> {
  if (typeof query !== "string" || query.trim() === "" || query.length > longestQuery) {
    throw new Error("Enter a search query within 1,000 characters.");
  }
  const over = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
  const search: SearchOrder = { query, isExpression, over };
  const timer = setTimeout(() => threads.endSearch(search), timeMs);
  try {
    return await withLimits({ signal }, async () => {
      if (isExpression && (await threads.visit({ search })).isInvalidExpression) {
        throw new Error("Use a valid RE2 expression.");
      }
      const folders = await Promise.all(roots.map((root) => realpath(root)));
      return new Collection(folders, search).collect();
    });
  } finally {
    clearTimeout(timer);
    threads.endSearch(search);
  }
}

interface OpenFolder {
  path: string;
  first: Promise<Visit>;
  /** The files of a large folder that the first visit left to others. */
  others: Promise<Promise<Visit>[]>;
}

/**
 * Puts together what the threads find, folder by folder and file by file in the order in which one
 * reader would come to them: so the same search gives the same lines, however the threads run.
 */
class Collection {
  readonly #roots: readonly string[];
  readonly #search: SearchOrder;
  readonly #folders: OpenFolder[] = [];
  readonly #opened = new Set<string>();
  readonly #result: CodeSearchResult = { matches: [], filesSearched: 0, partial: false };
  #bytes = 0;

  constructor(roots: readonly string[], search: SearchOrder) {
    this.#roots = roots;
    this.#search = search;
    for (const root of roots) this.#open(root);
  }

  async collect(): Promise<CodeSearchResult> {
    for (const folder of this.#folders) {
      if (this.#isFull() || this.#result.filesSearched >= mostFiles) {
        this.#result.partial = true;
        break;
      }
      const first = await folder.first;
      for (const name of first.folders) this.#open(join(folder.path, name));
      this.#add(folder.path, first);
      for (const visit of await folder.others) {
        if (!this.#isFull()) this.#add(folder.path, await visit);
      }
    }
    return this.#result;
  }

  #open(path: string): void {
    if (this.#opened.has(path)) return;
    this.#opened.add(path);
    const search = this.#search;
    const first = threads.visit({ search, folder: path });
    const others = first.then(({ rest }) =>
      inPieces(rest).map((files) => threads.visit({ search, folder: path, files })),
    );
    this.#folders.push({ path, first, others });
  }

  #isFull(): boolean {
    return this.#bytes > searchLimits.read || this.#result.matches.length >= searchLimits.matches;
  }

  #add(folder: string, { sizes, found, isPartial }: Visit): void {
    const { matches } = this.#result;
    let next = 0;
    for (const [file, size] of sizes.entries()) {
      if (this.#isFull()) break;
      this.#result.filesSearched += 1;
      this.#bytes += size;
      for (; found[next]?.file === file && matches.length < searchLimits.matches; next += 1) {
        const { name, line, text } = found[next]!;
        const path = join(folder, name);
        matches.push({ path, relativePath: this.#relativePath(path), line, text });
      }
    }
    this.#result.partial ||= isPartial || this.#isFull();
  }

  #relativePath(path: string): string {
    const root = this.#roots.find((root) => isInside(root, path)) ?? "";
    return relative(root, path);
  }
}

function inPieces(names: readonly string[]): string[][] {
  const count = Math.ceil(names.length / filesAtOnce);
  return Array.from({ length: count }, (_, piece) =>
    names.slice(piece * filesAtOnce, (piece + 1) * filesAtOnce),
  );
}
