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
  let lines = splitLines(after);
  for (const hunk of hunks.toReversed()) {
    const start = findNearby(lines, hunk.after, hunk.anchor);
    if (start === undefined) return null;
    const end = start + hunk.after.length;
    lines = [...lines.slice(0, start), ...hunk.before, ...lines.slice(end)];
  }
  return joinLines(lines, after);
}

export function splitLines(text: string): string[] {
  return text.replaceAll("\r\n", "\n").split("\n");
}

/** Joins lines with the line breaks that `model` has. */
export function joinLines(lines: readonly string[], model: string): string {
  return lines.join(model.includes("\r\n") ? "\r\n" : "\n");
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

function findNearby(lines: readonly string[], part: readonly string[], anchor: number) {
  const fits = (index: number) =>
    index >= 0 &&
    index + part.length <= lines.length &&
    part.every((line, offset) => lines[index + offset] === line);
  for (let drift = 0; drift <= maximumDrift; drift += 1) {
    if (fits(anchor - drift)) return anchor - drift;
    if (fits(anchor + drift)) return anchor + drift;
  }
  return undefined;
}
