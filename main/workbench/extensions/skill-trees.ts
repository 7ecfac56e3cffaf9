import { createHash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  statSync,
  type Stats,
  writeFileSync,
} from "node:fs";
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { doInSteps, nextStep, type PausingWork, quickBytes } from "@zundra/system/steps";
import { isInside } from "../../files/inside.ts";
import { KnownStates, stateOf } from "../../files/known-states.ts";

/** Histories, what is installed anew anywhere, and secrets: no part of a skill. */
const leftOut = new Set([".git", "node_modules", ".env"]);

/** A file or folder of a skill, as whoever follows its links finds it. */
interface Entry {
  /** From the skill's folder; "" for that itself. */
  name: string;
  path: string;
  status: Stats;
  /** What may be done with it. Folders always let their owner write, or nobody could remove a copy. */
  mode: number;
}

const modeOf = (status: Stats) => (status.mode & 0o777) | (status.isDirectory() ? 0o700 : 0);

/** What Python writes beside its sources when it runs them. */
const isPythonCache = (name: string, path: string) =>
  name === "__pycache__" &&
  readdirSync(path, { withFileTypes: true }).every(
    (entry) => entry.isFile() && entry.name.endsWith(".pyc"),
  );

/** A skill's folder with all that is in it, each folder before its contents, ordered by name. */
function* walk(root: string, withCaches: boolean): PausingWork<Entry[]> {
  const entries: Entry[] = [];
  const visit = function* (
    name: string,
    path: string,
    above: readonly string[],
  ): PausingWork<void> {
    const status = statSync(path);
    if (!status.isDirectory() && !status.isFile()) throw refusal("an unsupported special file");
    entries.push({ name, path, status, mode: modeOf(status) });
    if (!status.isDirectory()) return;
    yield;
    const children = readdirSync(path, { withFileTypes: true });
    for (const child of children.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      const childPath = join(path, child.name);
      if (leftOut.has(child.name)) continue;
      if (!withCaches && child.isDirectory() && isPythonCache(child.name, childPath)) continue;
      // A link to nothing is nothing.
      if (child.isSymbolicLink() && !existsSync(childPath)) continue;
      const real = child.isSymbolicLink() ? realpathSync.native(childPath) : childPath;
      if (!isInside(root, real) && real !== root) throw refusal("a link outside its bundle");
      if (above.includes(real)) throw refusal("a cyclic link");
      yield* visit(name ? join(name, child.name) : child.name, real, [...above, real]);
    }
  };
  yield* visit("", root, [root]);
  return entries;
}

const refusal = (what: string) =>
  new Error(`An imported skill contains ${what}; the original skill was preserved.`);

/** Reading all skills for each message would take longer than answering it. */
const fingerprints = new KnownStates<string>();

/**
 * Tells whether two skills are the same. `root` must be a real path. With caches, it is the fingerprint of what
 * the folder holds to the last file.
 */
export async function fingerprint(root: string, withCaches = false): Promise<string> {
  return digestOf(`${root}\0${withCaches}`, await doInSteps(walk(root, withCaches)));
}

/** Whether a copy still has all of its skill as it is there, whatever else lies in it. */
export async function isWholeCopy(copy: string, root: string, expected: string): Promise<boolean> {
  const own: Entry[] = [];
  for (const { name, status } of await doInSteps(walk(root, false))) {
    const path = join(copy, name);
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found || found.isFile() !== status.isFile() || found.isSymbolicLink()) return false;
    own.push({ name, path, status: found, mode: modeOf(found) });
  }
  return (await digestOf(`${copy}\0own`, own)) === expected;
}

async function digestOf(key: string, entries: readonly Entry[]): Promise<string> {
  const state = entries.map(({ name, status }) => `${name}:${stateOf(status)}`).join("\n");
  const changedAt = entries.reduce((last, { status }) => Math.max(last, status.ctimeMs), 0);
  return fingerprints.find(key, { state, changedAt }, () => readAll(entries));
}

/** Gives the digest of all entries. `take` gets each with its bytes, which a folder doesn't have. */
async function readAll(
  entries: readonly Entry[],
  take?: (entry: Entry, bytes?: Buffer) => void | Promise<void>,
): Promise<string> {
  const digest = createHash("sha256");
  for (const entry of entries) {
    await nextStep();
    const { name, path, status, mode } = entry;
    digest.update(`${name}${mode}`);
    let bytes: Buffer | undefined;
    if (status.isFile()) {
      bytes = status.size > quickBytes ? await readFile(path) : readFileSync(path);
      digest.update(bytes);
    }
    await take?.(entry, bytes);
  }
  return digest.digest("hex");
}

/**
 * Copies a skill with what its links lead to, into a folder that isn't there yet. Fails without a trace when it is
 * no longer the one with this fingerprint.
 */
export async function copySkillTree(root: string, target: string, expected: string): Promise<void> {
  try {
    const copied = await readAll(await doInSteps(walk(root, false)), async (entry, bytes) => {
      const copy = join(target, entry.name);
      if (!bytes) mkdirSync(copy);
      else if (bytes.length > quickBytes) await writeFile(copy, bytes);
      else writeFileSync(copy, bytes);
      // Whatever the umask says.
      chmodSync(copy, entry.mode);
    });
    if (copied === expected) return;
    throw new Error(
      "An imported skill changed while it was being copied; retry after its edit completes.",
    );
  } catch (error) {
    await rm(target, { recursive: true, force: true });
    throw error;
  }
}
