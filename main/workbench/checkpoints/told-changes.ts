import type { BlobStore } from "./blob-store.ts";
import type { Step } from "./file-undo.ts";
import type { NamedChange } from "./turn-files.ts";
import { applyReverseUnifiedDiff } from "./unified-diff.ts";

/**
 * Whether somebody else wrote in a file while an agent did: the changes that the agent told fit what the turn
 * left, but don't lead back to what it found.
 */
export function holdsMore(
  blobs: BlobStore,
  { before, after }: Step,
  changes: readonly NamedChange[],
): boolean {
  let text = blobs.readText(after ?? null);
  for (const { kind, diff } of changes.toReversed()) {
    if (text === null || diff === undefined) return false;
    if (kind === "add") return !isContent(diff, text);
    text = applyReverseUnifiedDiff(text, diff);
  }
  const found = blobs.readText(before ?? null);
  return text !== null && found !== null && !isSame(text, found);
}

/** Agents tell a new file as it is, with a mark before each line, or as a diff. */
function isContent(diff: string, text: string): boolean {
  const isMarked = isSame(diff.replaceAll(/^\+/gm, ""), text);
  return isMarked || isSame(diff, text) || applyReverseUnifiedDiff(text, diff)?.trim() === "";
}

/** Diffs don't always tell how a text ends. */
function isSame(one: string, other: string): boolean {
  const [a, b] = [one, other].map((text) => text.replaceAll("\r\n", "\n").trimEnd());
  return a === b;
}
