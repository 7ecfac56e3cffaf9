import { format, parse } from "node:path";
import { onceLetGo, statePatienceMs } from "./held-file.ts";
import { moveOver } from "./replace-file.ts";

/** One of the program's own files could not be read, and is out of the way. */
export class DamagedFileError extends Error {
  override name = "DamagedFileError";
  readonly keptAs: string;

  constructor(path: string, keptAs: string, cause: unknown) {
    super(`${path} could not be read. It is kept as ${keptAs}.`, { cause });
    this.keptAs = keptAs;
  }
}

/** One of the program's own files can neither be read nor put aside. The message tells the user what to do. */
export class StuckFileError extends Error {
  override name = "StuckFileError";

  constructor(path: string, cause: unknown) {
    const sentence = `${path} can’t be read, and it can’t be put aside.`;
    super(`${sentence} Move it somewhere else, then try again.`, { cause });
  }
}

/**
 * What the program does about a file of its own that `read` fails for: the file is kept aside, under its name and
 * the date, `onProblem` hears of it, and `read` begins anew without it.
 */
export function readOrBeginAnew<State>(
  path: string,
  onProblem: (error: unknown) => void,
  read: () => State,
): State {
  try {
    return onceLetGo(statePatienceMs, read);
  } catch (error) {
    onProblem(keepAside(path, error));
    return read();
  }
}

/** Puts away a file that can't be used. Gives what its user should hear. */
export function keepAside(path: string, cause: unknown): DamagedFileError {
  const { dir, name, ext } = parse(path);
  const time = new Date().toISOString().replace(/\..*/, "").replaceAll(":", "-");
  const keptAs = format({ dir, name: `${name}.damaged-${time}`, ext });
  try {
    moveOver(path, keptAs);
  } catch (failure) {
    // Whoever went on without the file would write over it.
    throw new StuckFileError(path, failure);
  }
  return new DamagedFileError(path, keptAs, cause);
}
