import { type Dirent, statSync } from "node:fs";
import { opendir, readdir } from "node:fs/promises";
import { doInSteps, nextStep, type PausingWork } from "./steps.ts";

/** So many entries are read and sorted at a time. */
const portion = 1000;
/** What a folder with more than a portion takes at least, wherever systems tell it. */
const largeBytes = 20 * portion;

/**
 * What is in a folder, ordered by name. However much it is, the program goes on meanwhile: with
 * 100,000 entries `readdir` holds it for a third of a second. Small folders it reads sooner.
 */
export async function listFolder(path: string): Promise<Dirent[]> {
  if (statSync(path).size < largeBytes) return readdir(path, { withFileTypes: true });
  const folder = await opendir(path, { bufferSize: portion });
  const portions: Dirent[][] = [];
  try {
    let entries: Dirent[] = [];
    for (let entry = await folder.read(); entry; entry = await folder.read()) {
      if (entries.length === 0) portions.push(entries);
      if (entries.push(entry) < portion) continue;
      entries.sort(byName);
      entries = [];
      await nextStep();
    }
    entries.sort(byName);
  } finally {
    await folder.close();
  }
  return doInSteps(mergeAll(portions));
}

const byName = (a: Dirent, b: Dirent) => (a.name < b.name ? -1 : 1);

function* mergeAll(sorted: Dirent[][]): PausingWork<Dirent[]> {
  let lists = sorted;
  while (lists.length > 1) {
    const longer: Dirent[][] = [];
    for (let at = 0; at < lists.length; at += 2) {
      longer.push(yield* merge(lists[at] ?? [], lists[at + 1] ?? []));
    }
    lists = longer;
  }
  return lists[0] ?? [];
}

function* merge(left: Dirent[], right: Dirent[]): PausingWork<Dirent[]> {
  const merged: Dirent[] = [];
  let [atLeft, atRight] = [0, 0];
  for (;;) {
    const [one, other] = [left[atLeft], right[atRight]];
    const next = one && other ? (byName(one, other) < 0 ? one : other) : (one ?? other);
    if (!next) return merged;
    if (next === one) atLeft += 1;
    else atRight += 1;
    if (merged.push(next) % portion === 0) yield;
  }
}
