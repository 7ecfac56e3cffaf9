import { randomUUID } from "node:crypto";
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname } from "node:path";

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
  const { temporaryPath, mode, onlyNew = false } = options;
  const temporary = temporaryPath ?? `${path}.${randomUUID()}.tmp`;
  if (temporaryPath !== undefined) rmSync(temporaryPath, { force: true });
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
    else renameSync(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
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
