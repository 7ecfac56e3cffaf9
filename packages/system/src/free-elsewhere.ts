import { close, constants, openSync } from "node:fs";

/**
 * For `work` that removes or replaces a long file. The system frees a file's memory when the last one lets
 * go of it, which takes 20 ms for 50 MB. Held open until then, it is another thread that waits for this.
 */
export function freeElsewhere(path: string, work: () => void): void {
  const file = hold(path);
  try {
    work();
  } finally {
    if (file !== undefined) close(file, () => undefined);
  }
}

/** What else may stand there is replaced as it is: a pipe would keep us waiting, a link leads elsewhere. */
const withoutWaiting = constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOFOLLOW;

function hold(path: string): number | undefined {
  // There, a file that is open can't be replaced.
  if (process.platform === "win32") return undefined;
  try {
    return openSync(path, withoutWaiting);
  } catch {
    // Often there is none yet. What else is wrong with it is for `work` to find out.
    return undefined;
  }
}
