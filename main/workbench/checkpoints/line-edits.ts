/** Replaces the lines from `baseStart` up to but without `baseEnd`; equal ends mean an insertion. */
export interface LineEdit {
  baseStart: number;
  baseEnd: number;
  replacement: string[];
}

/** Beyond this many pairs of lines a difference is told as one replaced block. */
const maximumPairs = 400_000;

/** The edits that turn `base` into `target`, in order; no two overlap. */
export function computeLineEdits(base: readonly string[], target: readonly string[]): LineEdit[] {
  const shorter = Math.min(base.length, target.length);
  let start = 0;
  while (start < shorter && base[start] === target[start]) start += 1;
  let end = 0;
  while (end < shorter - start && base.at(-1 - end) === target.at(-1 - end)) end += 1;

  const removed = base.slice(start, base.length - end);
  const added = target.slice(start, target.length - end);
  if (removed.length === 0 && added.length === 0) return [];
  if (removed.length * added.length > maximumPairs) {
    return [{ baseStart: start, baseEnd: start + removed.length, replacement: added }];
  }
  return editsBetween(removed, added).map((edit) => ({
    ...edit,
    baseStart: edit.baseStart + start,
    baseEnd: edit.baseEnd + start,
  }));
}

function editsBetween(base: readonly string[], target: readonly string[]): LineEdit[] {
  const common = commonLengths(base, target);
  const edits: LineEdit[] = [];
  let edit: LineEdit | undefined;
  let i = 0;
  let j = 0;
  while (i < base.length || j < target.length) {
    if (i < base.length && j < target.length && base[i] === target[j]) {
      edit = undefined;
      i += 1;
      j += 1;
      continue;
    }
    if (!edit) edits.push((edit = { baseStart: i, baseEnd: i, replacement: [] }));
    const takeTarget =
      j < target.length && (i === base.length || common(i, j + 1) >= common(i + 1, j));
    if (takeTarget) {
      edit.replacement.push(target[j] as string);
      j += 1;
    } else {
      i += 1;
      edit.baseEnd = i;
    }
  }
  return edits;
}

/** Gives the length of the longest common subsequence of `base` from i on and `target` from j on. */
function commonLengths(base: readonly string[], target: readonly string[]) {
  const width = target.length + 1;
  const lengths = new Uint32Array((base.length + 1) * width);
  const at = (i: number, j: number) => lengths[i * width + j] as number;
  for (let i = base.length - 1; i >= 0; i -= 1) {
    for (let j = target.length - 1; j >= 0; j -= 1) {
      lengths[i * width + j] =
        base[i] === target[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1));
    }
  }
  return at;
}
