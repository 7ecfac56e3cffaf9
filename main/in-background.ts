/** Lets work go on by itself. Its failure concerns nobody but developers. */
export function inBackground(work: Promise<unknown>): void {
  work.catch((error: unknown) => console.error(error));
}
