/**
 * Whether developers read along in the terminal and want to hear of every failure, also of those that are told to
 * the user alone. The scripts that start the program from its sources ask for it.
 */
export const tellsEveryFailure = process.env.ZUNDRA_TELL_FAILURES === "1";

/** Lets work go on by itself. Its failure concerns nobody but developers. */
export function inBackground(work: Promise<unknown>): void {
  work.catch((error: unknown) => console.error(error));
}
