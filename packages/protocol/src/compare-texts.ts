/** For ids and ISO times, which need no language's order: that takes ten times as long. */
export function compareTexts(a: string, b: string): number {
  return a === b ? 0 : a < b ? -1 : 1;
}
