import { computeLineEdits, type LineEdit } from "./line-edits.ts";
import { joinLines, splitLines } from "./text-lines.ts";

/**
 * Undoes a chat's change in a file that others have edited since: `base` is what the chat left,
 * `target` what it found, `disk` what is there now. Null when both touched the same lines.
 */
export function threeWayReverseMerge(base: string, target: string, disk: string): string | null {
  const lines = splitLines(base);
  const undo = computeLineEdits(lines, splitLines(target));
  const later = computeLineEdits(lines, splitLines(disk));
  if (undo.length === 0) return disk;
  if (later.length === 0) return target;
  const edits = combine([...undo, ...later]);
  return edits && joinLines(applyEdits(lines, edits), disk);
}

/** Both sides' edits in order, or null when two of them compete for the same lines. */
function combine(edits: LineEdit[]): LineEdit[] | null {
  const ordered = edits.toSorted((a, b) => a.baseStart - b.baseStart || a.baseEnd - b.baseEnd);
  const accepted: LineEdit[] = [];
  for (const edit of ordered) {
    const last = accepted.at(-1);
    if (!last || !overlap(last, edit)) accepted.push(edit);
    else if (!isSameEdit(last, edit)) return null;
  }
  return accepted;
}

function overlap(last: LineEdit, next: LineEdit): boolean {
  const bothInsert = last.baseStart === last.baseEnd && next.baseStart === next.baseEnd;
  return next.baseStart < last.baseEnd || (bothInsert && next.baseStart === last.baseStart);
}

function isSameEdit(a: LineEdit, b: LineEdit): boolean {
  return (
    a.baseStart === b.baseStart &&
    a.baseEnd === b.baseEnd &&
    a.replacement.length === b.replacement.length &&
    a.replacement.every((line, index) => line === b.replacement[index])
  );
}

function applyEdits(base: readonly string[], edits: readonly LineEdit[]): string[] {
  const parts: (readonly string[])[] = [];
  let position = 0;
  for (const edit of edits) {
    parts.push(base.slice(position, edit.baseStart), edit.replacement);
    position = edit.baseEnd;
  }
  return [...parts, base.slice(position)].flat();
}
