/** Milliseconds before the next attempts; the last one is for all further ones, too. */
const pauses = [1000, 3000, 10_000, 30_000];

/** Tries again what has failed, after a while, until it works or nobody needs it any more. */
export async function tryUntilDone(
  attempt: () => Promise<unknown>,
  isNeeded: () => boolean,
): Promise<void> {
  for (let failures = 0; isNeeded(); failures += 1) {
    const pause = pauses[Math.min(failures, pauses.length - 1)];
    await new Promise((resolve) => setTimeout(resolve, pause));
    const isDone =
      isNeeded() &&
      (await attempt().then(
        () => true,
        () => false,
      ));
    if (isDone) return;
  }
}
