import { joinLines, splitLines } from "./text-lines.ts";

interface Hunk {
  /** Where the hunk should begin in the text after the change, counted from 0. */
  anchor: number;
  before: string[];
  after: string[];
}

const hunkHeader = /^@@\s+-\d+(?:,\d+)?\s+\+(\d+)(?:,(\d+))?\s+@@/;

/** How many lines a hunk may have moved since the diff was made. */
const maximumDrift = 40;

/** The text as it was before the change that `diff` tells of, or null when the diff doesn't fit. */
export function applyReverseUnifiedDiff(after: string, diff: unknown): string | null {
  if (typeof diff !== "string") return null;
  const hunks = readHunks(diff);
  if (hunks.length === 0) return null;
  const lines = new EditedLines(splitLines(after));
  for (const hunk of hunks.toReversed()) {
    const start = findNearby(lines, hunk.after, hunk.anchor);
    if (start === undefined) return null;
    lines.replace(start, hunk.after.length, hunk.before);
  }
  return joinLines(lines.all(), after);
}

/**
 * Lines that are edited from the end to the start. What lies behind the last edit stands apart and backwards,
 * so that an edit needn't move all of it.
 */
class EditedLines {
  readonly #head: string[];
  readonly #tail: string[] = [];

  constructor(lines: string[]) {
    this.#head = lines;
  }

  get length(): number {
    return this.#head.length + this.#tail.length;
  }

  at(index: number): string | undefined {
    const behind = index - this.#head.length;
    return behind < 0 ? this.#head[index] : this.#tail.at(-1 - behind);
  }

  replace(start: number, count: number, lines: readonly string[]): void {
    const end = start + count;
    while (this.#head.length > end) this.#tail.push(this.#head.pop() as string);
    while (this.#head.length < end) this.#head.push(this.#tail.pop() as string);
    this.#head.length = start;
    for (const line of lines.toReversed()) this.#tail.push(line);
  }

  all(): string[] {
    return [...this.#head, ...this.#tail.toReversed()];
  }
}

function readHunks(diff: string): Hunk[] {
  const hunks: Hunk[] = [];
  for (const line of splitLines(diff)) {
    const header = hunkHeader.exec(line);
    const hunk = hunks.at(-1);
    if (header) {
      const start = Number(header[1]);
      // A hunk that leaves nothing names the line before the gap, any other its own first line.
      const anchor = header[2] !== undefined && Number(header[2]) === 0 ? start : start - 1;
      hunks.push({ anchor: Math.max(0, anchor), before: [], after: [] });
    } else if (hunk) {
      if (/^[ -]/.test(line)) hunk.before.push(line.slice(1));
      if (/^[ +]/.test(line)) hunk.after.push(line.slice(1));
    }
  }
  return hunks;
}

function findNearby(lines: EditedLines, part: readonly string[], anchor: number) {
  const fits = (index: number) =>
    index >= 0 &&
    index + part.length <= lines.length &&
    part.every((line, offset) => lines.at(index + offset) === line);
  for (let drift = 0; drift <= maximumDrift; drift += 1) {
    if (fits(anchor - drift)) return anchor - drift;
    if (fits(anchor + drift)) return anchor + drift;
  }
  return undefined;
}
