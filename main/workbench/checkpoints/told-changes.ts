import type { CheckpointFile } from "@zundra/protocol/records/turn";
import { nextStep } from "@zundra/system/steps";
import type { BlobStore } from "./blob-store.ts";
import type { Known, Step } from "./file-undo.ts";
import type { NamedChange } from "./turn-files.ts";
import { applyReverseUnifiedDiff } from "./unified-diff.ts";

/**
 * What the files would hold if nobody but the agent had written in them, by path. Null where the changes that it
 * told don't fit what it found.
 */
export async function toldTexts(
  blobs: BlobStore,
  files: readonly CheckpointFile[],
  changes: readonly NamedChange[],
): Promise<ReadonlyMap<string, string | null>> {
  const found = new Map(files.map(({ path, beforeHash }) => [path, beforeHash]));
  const texts = new Map<string, string | null>();
  for (const { path, kind, diff, movedFrom } of changes) {
    await nextStep();
    if (movedFrom !== undefined) {
      texts.set(path, texts.get(movedFrom) ?? null);
      texts.set(movedFrom, null);
      continue;
    }
    const text = texts.has(path) ? texts.get(path) : textOf(blobs, found.get(path));
    texts.set(path, diff === undefined ? null : changedText(text ?? null, kind, plain(diff)));
  }
  return texts;
}

function changedText(text: string | null, kind: NamedChange["kind"], diff: string): string | null {
  if (kind === "add") return addedText(diff);
  if (kind === "delete" || text === null) return null;
  const isOnlyMoved = /^\s*Moved to:/.test(diff);
  return isOnlyMoved ? text : applyReverseUnifiedDiff(text, turned(diff));
}

/** Agents tell a new file as it is, with a mark before each line, or as a diff. */
function addedText(diff: string): string | null {
  if (diff.startsWith("@@")) return applyReverseUnifiedDiff("", turned(diff));
  const isMarked = diff.split("\n").every((line) => line.startsWith("+"));
  return isMarked ? diff.replaceAll(/^\+/gm, "") : diff;
}

/** The diff that leads back. */
function turned(diff: string): string {
  return diff
    .replaceAll(/^@@ -(\S+) \+(\S+) @@/gm, "@@ -$2 +$1 @@")
    .replaceAll(/^[+-]/gm, (mark) => (mark === "+" ? "-" : "+"));
}

/**
 * Whether somebody else wrote in a file while an agent did: the changes that the agent told lead elsewhere
 * than to what the turn left, or don't lead back to what it found.
 */
export function holdsMore(
  blobs: BlobStore,
  { before, after }: Step,
  changes: readonly NamedChange[],
  told: string | null = null,
): boolean {
  const [found, left] = [textOf(blobs, before), textOf(blobs, after)];
  if (left === null) return false;
  if (told !== null) return !isSame(told, left);
  let text: string | null = left;
  for (const { kind, diff, movedFrom } of changes.toReversed()) {
    if (movedFrom !== undefined) return true;
    // Not every tool tells what it did.
    if (diff === undefined || (kind === "update" && !hunk.test(diff))) return false;
    if (kind === "add") return text === null || !isSame(addedText(plain(diff)) ?? text, text);
    text = text === null ? null : applyReverseUnifiedDiff(text, plain(diff));
  }
  return found !== null && (text === null || !isSame(text, found));
}

const hunk = /^@@ -\d/m;

/** Claude Code doesn't always tell which blanks a line begins with. */
const plain = (text: string) => text.replaceAll("\t", "  ");

function textOf(blobs: BlobStore, content: Known): string | null {
  const text = blobs.readText(content ?? null);
  return text === null ? null : plain(text);
}

/** Diffs don't always tell how a text ends. */
function isSame(one: string, other: string): boolean {
  const [a, b] = [one, other].map((text) => text.replaceAll("\r\n", "\n").trim());
  return a === b;
}
