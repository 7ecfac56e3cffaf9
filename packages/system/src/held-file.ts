const holdCodes = new Set(["EPERM", "EACCES", "EBUSY"]);

/** Whether the failure, or what it was made of, says that somebody holds a file. */
function tellsOfHold(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return holdCodes.has((error as NodeJS.ErrnoException).code ?? "") || tellsOfHold(error.cause);
}

/** For a file of the program's own: whoever takes a held one for a damaged one begins with an empty list. */
export const statePatienceMs = 2000;

/**
 * Does what needs a file. On Windows a virus scanner, indexer or backup may hold it for a moment, so it is
 * tried again for as long as `patienceMs` says.
 */
export function onceLetGo<Result>(patienceMs: number, action: () => Result): Result {
  const start = Date.now();
  for (let pause = 5; ; pause += 5) {
    try {
      return action();
    } catch (error) {
      const isOver = Date.now() - start >= patienceMs;
      if (process.platform !== "win32" || !tellsOfHold(error) || isOver) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
    }
  }
}
