import { createHash, randomUUID } from "node:crypto";
import { constants, type Stats } from "node:fs";
import { copyFile, lstat, open, realpath, rename, rm } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from "node:path";
import { pathToFileURL } from "node:url";
import { UnsafeFileError } from "@zundra/system/read-file";

/** What was published before: the file's name in the working folder, and its content's SHA-256 back then. */
export interface DeliverableBinding {
  name: string;
  stamp: string;
}

/** By the path of the agent's own file. */
export type DeliverableBindings = Record<string, DeliverableBinding>;

export interface PublishedDeliverables {
  /** Where each file went, from the working folder. What could not be placed is missing. */
  paths: Map<string, string>;
  /** The given texts, with the new paths in place of the old ones. */
  messages: string[];
  failed: boolean;
}

/**
 * The name under which a file of the agent's own folder for a conversation goes to the user. Nothing for what
 * lies elsewhere, and for what the agent hides or keeps for itself.
 */
export function nativeDeliverableName(
  stateFolder: string,
  conversation: string,
  path: string,
): string | undefined {
  if (!isAbsolute(path)) return undefined;
  const way = relative(join(stateFolder, "brain", conversation), resolve(path));
  const parts = way.split(sep);
  const isHidden = parts.some((part) => part === "" || part.startsWith("."));
  return isHidden || isAbsolute(way) ? undefined : parts.at(-1);
}

/**
 * Copies an agent's finished files into the working folder. Only a copy that nobody has touched since is
 * replaced; all else keeps its place, and the new file gets a free name. The bindings learn what was done.
 */
export async function publishWorkspaceDeliverables(
  folder: string,
  names: ReadonlyMap<string, string>,
  texts: readonly string[],
  bindings: DeliverableBindings,
): Promise<PublishedDeliverables> {
  const paths = new Map<string, string>();
  let failed = false;
  for (const [source, name] of names) {
    try {
      const binding = await publish(source, folder, basename(name), bindings[source]);
      bindings[source] = binding;
      paths.set(source, binding.name);
    } catch {
      failed = true;
    }
  }
  return { paths, messages: withNewPaths(texts, paths), failed };
}

async function publish(
  source: string,
  folder: string,
  name: string,
  before: DeliverableBinding | undefined,
): Promise<DeliverableBinding> {
  const copy = join(folder, `.${name}.${randomUUID()}.tmp`);
  try {
    const stamp = await copyOwn(source, copy);
    if (before) {
      const present = await stampOf(join(folder, before.name));
      if (present === before.stamp && present !== stamp)
        await rename(copy, join(folder, before.name));
      if (present === before.stamp) return { name: before.name, stamp };
    }
    return { name: await placeAnew(copy, folder, name, stamp), stamp };
  } finally {
    await rm(copy, { force: true });
  }
}

const mostCopies = 1000;

/** The name that was free, or that the same content has already. */
async function placeAnew(
  copy: string,
  folder: string,
  name: string,
  stamp: string,
): Promise<string> {
  const { name: stem, ext } = parse(name);
  for (let count = 1; count <= mostCopies; count += 1) {
    const free = count === 1 ? name : `${stem} (${count})${ext}`;
    try {
      // Unlike a move, this can be told never to replace a file.
      await copyFile(copy, join(folder, free), constants.COPYFILE_EXCL);
      return free;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      if ((await stampOf(join(folder, free))) === stamp) return free;
    }
  }
  throw new Error("The working folder has too many files of this name.");
}

// Without O_NONBLOCK, opening a pipe would wait for a writer for ever.
const withoutFollowing =
  constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** Copies a file of the agent's, and no file that a link leads to: the agent may not read everything. */
async function copyOwn(source: string, to: string): Promise<string> {
  const from = await open(source, withoutFollowing);
  try {
    const status = await from.stat();
    if (!status.isFile() || status.nlink !== 1) {
      throw new UnsafeFileError(source, "not a regular file");
    }
    const isRedirected = (await realpath(dirname(source))) !== dirname(source);
    if (isRedirected || !isSame(status, await lstat(source))) {
      throw new UnsafeFileError(source, "changed");
    }
    const copy = await open(to, "wx", 0o666);
    try {
      const hash = createHash("sha256");
      for await (const piece of from.createReadStream({ autoClose: false })) {
        hash.update(piece as Buffer);
        await copy.writeFile(piece as Buffer);
      }
      await copy.sync();
      return hash.digest("hex");
    } finally {
      await copy.close();
    }
  } finally {
    await from.close();
  }
}

const isSame = (a: Stats, b: Stats) => a.dev === b.dev && a.ino === b.ino;

/** Nothing for what isn't a file, or can't be read. */
async function stampOf(path: string): Promise<string | undefined> {
  try {
    const file = await open(path, withoutFollowing);
    try {
      if (!(await file.stat()).isFile()) return undefined;
      const hash = createHash("sha256");
      for await (const piece of file.createReadStream({ autoClose: false })) {
        hash.update(piece as Buffer);
      }
      return hash.digest("hex");
    } finally {
      await file.close();
    }
  } catch {
    return undefined;
  }
}

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, "\\$&");

/**
 * The texts are pieces of one answer as they came, so that a path can begin in one and end in the next: its
 * replacement then stands in the first.
 */
function withNewPaths(texts: readonly string[], paths: ReadonlyMap<string, string>): string[] {
  const places = new Map(
    [...paths].flatMap(([source, name]) => [
      [pathToFileURL(source).href, name],
      [`file://${source}`, name],
      [source, name],
    ]),
  );
  if (places.size === 0) return [...texts];
  const known = [...places.keys()].toSorted((a, b) => b.length - a.length).map(escaped);
  const pattern = new RegExp(`(\\]\\()?(${known.join("|")})(?![\\w-])`, "g");
  const found = [...texts.join("").matchAll(pattern)].map(
    ({ index, 0: all, 1: link = "", 2: path }) => {
      const name = places.get(path ?? "") ?? "";
      return { start: index, end: index + all.length, text: link ? link + linkTo(name) : name };
    },
  );

  let start = 0;
  return texts.map((text) => {
    const end = start + text.length;
    let message = "";
    let at = start;
    for (const match of found) {
      if (match.end <= start || match.start >= end) continue;
      if (match.start >= start) message += text.slice(at - start, match.start - start) + match.text;
      at = Math.min(end, match.end);
    }
    message += text.slice(at - start);
    start = end;
    return message;
  });
}

/** Markdown ends an address at a blank or bracket. */
const linkTo = (name: string) =>
  encodeURIComponent(name).replace(/[()]/g, (mark) => (mark === "(" ? "%28" : "%29"));
