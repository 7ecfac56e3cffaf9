import { randomUUID } from "node:crypto";
import {
  closeSync,
  fchmodSync,
  fsync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import { freeElsewhere } from "./free-elsewhere.ts";
import { onceLetGo } from "./held-file.ts";
import { nextStep } from "./steps.ts";

export interface ReplaceOptions {
  /** Permission bits of the new file, whatever the umask says. Without them it is the owner's alone. */
  mode?: number;
  /** Where the content is written first; a file left there by an interrupted write is removed. */
  temporaryPath?: string;
  /** A last look at the old file before it goes; throwing keeps it. */
  beforeReplace?: () => void;
  /** Fails with `EEXIST` instead of replacing a file that is already there. */
  onlyNew?: boolean;
}

/**
 * Gives `path` new content in one step: whoever reads it, at any moment and after any crash or power
 * cut, finds the old file or the new one. The folder must exist. A link at `path` is replaced, not followed.
 */
export function replaceFile(
  path: string,
  data: string | Uint8Array,
  options: ReplaceOptions = {},
): void {
  const { mode, onlyNew = false } = options;
  const temporary = options.temporaryPath ?? newTemporaryPath(path);
  if (options.temporaryPath !== undefined) rmSync(temporary, { force: true });
  const file = openSync(temporary, "wx", mode === undefined ? 0o600 : mode & 0o700);
  try {
    try {
      writeFileSync(file, data);
      if (mode !== undefined) fchmodSync(file, mode);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    options.beforeReplace?.();
    if (onlyNew) linkSync(temporary, path);
    else moveOver(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/**
 * The same for long texts, so that nothing else has to wait. The parts may be as short as is handy.
 * `beforeReplace` can still call it off. Gives the number of bytes.
 */
export async function replaceFileInSteps(
  path: string,
  parts: Iterable<string>,
  { beforeReplace }: Pick<ReplaceOptions, "beforeReplace"> = {},
): Promise<number> {
  const temporary = newTemporaryPath(path);
  const file = openSync(temporary, "wx", 0o600);
  let size = 0;
  try {
    try {
      for (const bytes of encode(parts)) {
        writeFileSync(file, bytes);
        size += bytes.length;
        await nextStep();
      }
      await promisify(fsync)(file);
    } finally {
      closeSync(file);
    }
    beforeReplace?.();
    freeElsewhere(path, () => moveOver(temporary, path));
  } finally {
    rmSync(temporary, { force: true });
  }
  return size;
}

/** About a millisecond's work. */
const stepBytes = 64 * 1024;

/** Joins short texts. The bytes are good until the next ones are taken: one buffer serves all. */
function* encode(texts: Iterable<string>): Generator<Uint8Array, void, void> {
  const buffer = Buffer.allocUnsafe(stepBytes);
  let length = 0;
  for (const text of texts) {
    // A character takes three bytes at most.
    const fits = length + text.length * 3 <= stepBytes;
    if (!fits && length > 0) {
      yield buffer.subarray(0, length);
      length = 0;
    }
    if (text.length * 3 > stepBytes) yield Buffer.from(text);
    else length += buffer.write(text, length);
  }
  yield buffer.subarray(0, length);
}

/** Renames a file, though somebody may hold either one for a moment. */
export const moveOver = (from: string, to: string): void =>
  onceLetGo(200, () => renameSync(from, to));

const unfinishedEnd = /^[0-9a-f-]{36}\.tmp$/;

/** Files whose killed writes have been cleared away since the program began. */
const cleared = new Set<string>();

function newTemporaryPath(path: string): string {
  if (!cleared.has(path)) removeUnfinished(path);
  return `${path}.${randomUUID()}.tmp`;
}

/** Another program may be writing the same file right now. */
const surelyUnfinishedMs = 60_000;

/** Removes what killed writes of a file have left beside it: whole copies, maybe of deleted texts. */
export function removeUnfinished(path: string, minimumAgeMs = surelyUnfinishedMs): void {
  const folder = dirname(path);
  const start = `${basename(path)}.`;
  let isClear = true;
  for (const name of namesIn(folder)) {
    if (!name.startsWith(start) || !unfinishedEnd.test(name.slice(start.length))) continue;
    const unfinished = join(folder, name);
    const writtenAt = statSync(unfinished, { throwIfNoEntry: false })?.mtimeMs ?? Infinity;
    // A time that lies ahead comes from a clock that was set since.
    const isOld = Math.abs(Date.now() - writtenAt) >= minimumAgeMs;
    if (isOld) rmSync(unfinished, { force: true });
    isClear &&= isOld;
  }
  // What is too young still is looked at again by the next write.
  if (isClear) cleared.add(path);
}

/** None where only writing is permitted. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Makes the missing folders above `path` for their owner alone; existing ones keep their modes. */
export function makeParentFolders(path: string): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
}

/** Saves a value as compact JSON for its owner alone, and makes missing folders. */
export function atomicJson(
  path: string,
  value: unknown,
  replacer?: (this: unknown, key: string, value: unknown) => unknown,
): void {
  makeParentFolders(path);
  replaceFile(path, JSON.stringify(value, replacer));
}
