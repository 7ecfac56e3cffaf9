/** Milliseconds before the next attempts; the last one is for all further ones, too. */
const pauses = [1000, 3000, 10_000, 30_000];

/** Reads again what couldn't be read, after a while, until that works or nobody needs it any more. */
export async function readUntilDone(
  read: () => Promise<unknown>,
  isNeeded: () => boolean,
): Promise<void> {
  for (let attempt = 0; isNeeded(); attempt += 1) {
    const pause = pauses[Math.min(attempt, pauses.length - 1)];
    await new Promise((resolve) => setTimeout(resolve, pause));
    const isRead =
      isNeeded() &&
      (await read().then(
        () => true,
        () => false,
      ));
    if (isRead) return;
  }
}
