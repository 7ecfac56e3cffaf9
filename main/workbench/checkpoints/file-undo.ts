import type { BlobStore } from "./blob-store.ts";
import { threeWayReverseMerge } from "./three-way-merge.ts";
import { applyReverseUnifiedDiff } from "./unified-diff.ts";

/** A file's content by its hash; null when there is no file, undefined when nobody knows. */
export type Known = string | null | undefined;

/** What one turn, or several that followed each other at once, did to a file. */
export interface Step {
  before: Known;
  after: Known;
  /** The change as the agent told it. */
  diff?: string | undefined;
}

export interface Undone {
  /** Null to remove the file. */
  content: Uint8Array | null;
  /** Others' changes were kept. */
  isMerged: boolean;
}

/**
 * Joins steps between which nobody else changed the file. What lies between the others is somebody's work,
 * which an undo has to keep.
 */
export function joinSteps(steps: readonly Step[]): Step[] {
  const joined: Step[] = [];
  for (const step of steps) {
    const last = joined.at(-1);
    const isNext =
      last?.before !== undefined && last.after !== undefined && last.after === step.before;
    if (isNext) joined.splice(-1, 1, { before: last.before, after: step.after });
    else joined.push(step);
  }
  return joined;
}

/** The file as it would be without the steps, but with everything else; nothing when that can't be had. */
export function undoSteps(
  blobs: BlobStore,
  steps: readonly Step[],
  disk: string | null,
): Undone | undefined {
  let now: Content = { hash: disk };
  for (const step of happenedSteps(steps, disk).toReversed()) {
    const earlier = undoStep(blobs, step, now);
    if (!earlier) return undefined;
    now = earlier;
  }
  const { hash, text } = now;
  const content =
    text !== undefined ? Buffer.from(text) : hash === null ? null : blobs.readBlob(hash);
  // A blob that is missing is no reason to remove the file.
  if (content === null && hash !== null) return undefined;
  return { content, isMerged: now.isMerged ?? false };
}

/** Content that is stored, or that an undo has made. */
type Content =
  | { hash: string | null; text?: undefined; isMerged?: undefined }
  | { hash?: undefined; text: string; isMerged: boolean };

/** Without changes at the end that nobody saw happen, when the file is as the step before them left it. */
function happenedSteps(steps: readonly Step[], disk: string | null): readonly Step[] {
  const lastSeen = steps.findLastIndex(({ after }) => after !== undefined);
  return steps[lastSeen]?.after === disk ? steps.slice(0, lastSeen + 1) : steps;
}

function undoStep(blobs: BlobStore, step: Step, now: Content): Content | undefined {
  const { before, after, diff } = step;
  if (before !== undefined && isContent(blobs, now, after)) return { hash: before };
  const text = now.text ?? blobs.readText(now.hash);
  const isMerged = now.isMerged ?? false;
  if (before !== undefined && after !== undefined) {
    const [left, target] = [blobs.readText(after), blobs.readText(before)];
    if (left === null || target === null || text === null) return undefined;
    const merged = threeWayReverseMerge(left, target, text);
    return merged === null ? undefined : { text: merged, isMerged: true };
  }
  const earlier = text === null ? null : applyReverseUnifiedDiff(text, diff);
  if (earlier === null) return undefined;
  const holdsMore = typeof before === "string" && earlier !== blobs.readText(before);
  return { text: earlier, isMerged: isMerged || holdsMore };
}

function isContent(blobs: BlobStore, now: Content, known: Known): boolean {
  if (known === undefined) return false;
  if (now.text === undefined) return now.hash === known;
  return known !== null && now.text === blobs.readText(known);
}
