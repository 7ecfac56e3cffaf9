import { type Dirent, realpathSync, statSync } from "node:fs";
import { join, relative, resolve, sep } from "node:path";
import { parseLineQuery, rankPathMatch } from "@zundra/protocol/mentions";
import { secretKindOf } from "@zundra/protocol/secrets";
import { type Clock, steadyClock } from "@zundra/system/clock";
import { listFolder } from "@zundra/system/list-folder";
import { doInSteps, nextStep } from "@zundra/system/steps";
import { isWithin } from "../../files/inside.ts";
import { firstInOrder } from "./first-in-order.ts";
import { skippedFolders } from "./skipped-folders.ts";

const patienceMs = 1200;
const mostEntries = 40_000;
/** While somebody types, each further letter searches what the first one found. */
const keptMs = 10_000;
const keptListings = 4;
const mostItems = 60;

export interface FoundPath {
  /** Relative to the root; a folder's ends with "/". */
  label: string;
  path: string;
  kind: "file" | "folder";
}

/** There are many of them, so they hold no more than is asked for with each letter. */
interface Listed {
  label: string;
  /** The name in lower case, if it marks a secret. */
  secretName?: string;
}

interface Listing {
  entries: Listed[];
  partial: boolean;
}

interface KnownListing {
  listing: Promise<Listing>;
  begunAt: number;
}

export interface PathSearch {
  items: FoundPath[];
  partial: boolean;
}

/** Finds files and folders by what somebody types after an "@". */
export class ContextSearch {
  readonly #clock: Clock;
  readonly #listings = new Map<string, KnownListing>();

  constructor(clock: Clock = steadyClock) {
    this.#clock = clock;
  }

  async search(folder: string, text: string, signal: AbortSignal): Promise<PathSearch> {
    const root = realpathSync(folder);
    const query = parseLineQuery(text).query.replaceAll("\\", "/").replace(/^\.\//, "");
    const start = startOf(root, query);
    const { entries, partial } = await this.#list(root, start, query);
    signal.throwIfAborted();
    const found = await doInSteps(firstInOrder(rank(entries, query), mostItems + 1, byFit));
    signal.throwIfAborted();
    const fitting = found.filter(({ score }) => score !== Infinity);
    const items = fitting.slice(0, mostItems).map(({ entry: { label } }): FoundPath => {
      const path = join(root, label);
      return isFolder(label)
        ? { label, path: path.slice(0, -1), kind: "folder" }
        : { label, path, kind: "file" };
    });
    return { items, partial: partial || fitting.length > mostItems };
  }

  /** Whoever types on before it is there waits for the same one. */
  #list(root: string, start: string, query: string): Promise<Listing> {
    const depth = query === "" ? 2 : query.endsWith("/") ? 1 : Infinity;
    const hidden = query.split("/").some((part) => part.startsWith("."));
    const key = JSON.stringify([root, start, depth, hidden]);
    const known = this.#listings.get(key);
    const begunAt = this.#clock.now();
    if (known && begunAt - known.begunAt < keptMs) return known.listing;
    const listing = this.#read({ root, start, depth, hidden });
    this.#listings.delete(key);
    this.#listings.set(key, { listing, begunAt });
    for (const oldest of this.#listings.keys()) {
      if (this.#listings.size <= keptListings) break;
      this.#listings.delete(oldest);
    }
    return listing;
  }

  async #read({ root, start, depth, hidden }: Place): Promise<Listing> {
    const begunAt = this.#clock.now();
    const entries: Listed[] = [];
    const waiting = [{ folder: start, depth: 1 }];
    let seen = 0;
    for (const next of waiting) {
      if (seen >= mostEntries || this.#clock.now() - begunAt > patienceMs) {
        return { entries, partial: true };
      }
      const children = await listFolder(next.folder).catch((): Dirent[] => []);
      const way = relative(root, next.folder).split(sep).join("/");
      const prefix = way && `${way}/`;
      for (const [index, child] of children.entries()) {
        if (index % 500 === 499) await nextStep();
        if (skippedFolders.has(child.name) || (child.name.startsWith(".") && !hidden)) continue;
        seen += 1;
        if (seen > mostEntries) return { entries, partial: true };
        const kind = kindOf(child, next.folder, root);
        if (!kind) continue;
        const label = prefix + child.name;
        const entry: Listed = { label: kind === "folder" ? `${label}/` : label };
        if (secretKindOf(child.name)) entry.secretName = child.name.toLowerCase();
        entries.push(entry);
        if (child.isDirectory() && next.depth < depth) {
          waiting.push({ folder: join(next.folder, child.name), depth: next.depth + 1 });
        }
      }
    }
    return { entries, partial: false };
  }
}

/** What is listed, and how deep. */
interface Place {
  root: string;
  start: string;
  depth: number;
  hidden: boolean;
}

/** A link counts as what it leads to, if that lies in the same folder. */
function kindOf(entry: Dirent, folder: string, root: string): FoundPath["kind"] | undefined {
  if (entry.isDirectory()) return "folder";
  if (entry.isFile()) return "file";
  if (!entry.isSymbolicLink()) return undefined;
  try {
    const target = realpathSync(join(folder, entry.name));
    if (!isWithin(root, target)) return undefined;
    const status = statSync(target);
    return status.isDirectory() ? "folder" : status.isFile() ? "file" : undefined;
  } catch {
    return undefined;
  }
}

/** The folder that the query names itself; else everything is searched. */
function startOf(root: string, query: string): string {
  const end = query.lastIndexOf("/");
  if (end < 0) return root;
  try {
    const folder = realpathSync(resolve(root, query.slice(0, end + 1)));
    if (isWithin(root, folder) && statSync(folder).isDirectory()) return folder;
  } catch {
    // There is none of that name.
  }
  return root;
}

const isFolder = (label: string) => label.endsWith("/");

interface Ranked {
  entry: Listed;
  score: number;
}

/** What doesn't match comes last, with `Infinity`. */
function* rank(entries: readonly Listed[], query: string): Generator<Ranked> {
  const wantedName = query.slice(query.lastIndexOf("/") + 1).toLowerCase();
  for (const entry of entries) {
    // A secret is offered only to whoever types its whole name.
    const isHidden = entry.secretName !== undefined && entry.secretName !== wantedName;
    yield { entry, score: isHidden ? Infinity : rankPathMatch(entry.label, query) };
  }
}

function byFit(a: Ranked, b: Ranked): number {
  const folders = Number(isFolder(b.entry.label)) - Number(isFolder(a.entry.label));
  const length = a.entry.label.length - b.entry.label.length;
  return a.score - b.score || folders || length || a.entry.label.localeCompare(b.entry.label);
}
