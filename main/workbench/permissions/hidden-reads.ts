import { readdir, realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { isWithin } from "../../files/inside.ts";

/** Nothing there is secret, and environments of projects link to its programs. */
const openPlaces = ["/usr", "/dev"];
/** Entries of folders. To look at more would take longer than to ask. */
const mostEntries = 100_000;

const rawWord = /(?:\\.|'[^']*'|"(?:[^"\\]|\\.)*"|[^\s'"\\;&|<>()])+/g;
const quotedPart = /\\.|'[^']*'|"(?:[^"\\]|\\.)*"/g;
const pattern = /[*?[]/;
/** `--files0-from=x`, and `@x`, by which some programs read what to do from a file. */
const valueForm = /^(?:--?[\w-]+=|@)(.+)$/;
const searchProgram = /^(?:[ef]?grep|rg)$/;
const followingOption = /^(?:-[a-zA-Z]*[RL]|--(?:deref|follow))/;
const everything = "**";

/**
 * Whether a command may read outside of the folders, but names no file there plainly: an option does, or the folders
 * hold links to which a pattern or a search leads. A foreign repository can bring such links.
 */
export async function readsElsewhereUnseen(
  command: string,
  cwd: string,
  folders: readonly string[],
): Promise<boolean> {
  const raw = command.match(rawWord) ?? [];
  const words = raw.map((word) => word.replace(/["'\\]/g, "").replace(/^~(?=\/)/, homedir()));
  const values = words.flatMap((word, index) => {
    const isValue = /^--[\w-]+$/.test(words[index - 1] ?? "");
    const value = valueForm.exec(word)?.[1] ?? (isValue ? word : "");
    return value && !pattern.test(value) ? value : [];
  });
  const patterns = words.filter((_, index) => pattern.test(raw[index]!.replace(quotedPart, "")));
  const isFollowing = words.some((word) => searchProgram.test(word));
  const searched =
    isFollowing && words.some((word) => followingOption.test(word))
      ? await foldersAmong(words, cwd)
      : [];
  const ways = [...values, ...patterns, ...searched.map((folder) => `${folder}/${everything}`)];
  if (ways.length === 0) return false;

  const places = await Promise.all(folders.map((folder) => realpath(folder).catch(() => folder)));
  const search = new LinkSearch([...places, ...openPlaces]);
  const changesFolder = words.some((word) => /^(?:cd|pushd)$/.test(word));
  const starts = [cwd, ...(changesFolder ? words.map((word) => `${cwd}/${word}`) : [])];
  for (const way of ways) {
    const names = way.split("/").filter(Boolean);
    for (const start of way.startsWith("/") ? [""] : starts) {
      if (await search.leadsOut(start, names)) return true;
    }
  }
  return false;
}

/** Where a search looks: without a folder of its own in that in which it runs. */
async function foldersAmong(words: readonly string[], cwd: string): Promise<string[]> {
  const paths = words.map((word) => (word.startsWith("/") ? word : `${cwd}/${word}`));
  const known = await Promise.all(paths.map((path) => stat(path).catch(() => undefined)));
  const folders = paths.filter((_, index) => known[index]?.isDirectory());
  return folders.length > 0 ? folders : [cwd];
}

class LinkSearch {
  readonly #places: readonly string[];
  #entriesLeft = mostEntries;

  constructor(places: readonly string[]) {
    this.#places = places;
  }

  /** Paths are put together as the shell does it: behind a link, ".." is another folder. */
  async leadsOut(start: string, [name, ...rest]: readonly string[]): Promise<boolean> {
    if (name === undefined) return this.#isOutside(start);
    if (!pattern.test(name)) return this.leadsOut(`${start}/${name}`, rest);
    const isMeant = matcherOf(name);
    const entries = await readdir(start || "/", { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (this.#entriesLeft-- <= 0) return true;
      const isDeeper = name === everything && !entry.isSymbolicLink();
      if (!isMeant.test(entry.name) || (isDeeper && !entry.isDirectory())) continue;
      const path = `${start}/${entry.name}`;
      if (await this.leadsOut(path, isDeeper ? [everything] : rest)) return true;
    }
    return false;
  }

  async #isOutside(path: string): Promise<boolean> {
    const target = await realpath(path).catch(() => undefined);
    return target !== undefined && !this.#places.some((place) => isWithin(place, target));
  }
}

/** Finds rather more than the shell does, and takes no long time for a long row of stars. */
function matcherOf(name: string): RegExp {
  if (name.split("*").length > 5) return /./;
  const form = name
    .replace(/[\\^$.|+(){}]/g, ".")
    .replace(/\[[^\]]*\]?|\?/g, ".")
    .replaceAll("*", ".*");
  return new RegExp(`^${form}$`, "s");
}
