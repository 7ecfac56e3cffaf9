import { readDiffLines } from "@zundra/protocol/diff-lines";
import type { DiffLine } from "@zundra/protocol/diff-lines";
import { LINE_ACTION_DELETE, LINE_ACTION_INSERT } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";
import { parseToolCall } from "../tools/tool-call.ts";
import type { ToolCallItem } from "../tools/tool-call.ts";

type Fields = Record<string, unknown>;

/** What an agent did to one file. */
export interface FileChange {
  path: string;
  /** "add", "update", "delete", or the same as a record. */
  kind?: unknown;
  diff?: string | undefined;
}

/** The change as a diff: the agent's own, or one made from what it told its editing tool. */
export function changeDiffText(change: FileChange, item?: ToolCallItem): string {
  const given = givenDiff(change);
  if (given.trim()) return given;
  const edit = editOf(change, item);
  const blocks = diffBlockLines(edit);
  if (blocks.length > 0) return blocks.join("\n");

  const edits = [edit.edits, edit.ReplacementChunks].find(
    (list) => Array.isArray(list) && list.length > 0,
  );
  if (Array.isArray(edits)) {
    return edits
      .filter(isRecord)
      .map((part) => lineDiff(textOf(part, oldTextKeys), textOf(part, newTextKeys)))
      .filter((diff) => diff !== "")
      .join("\n@@\n");
  }
  const replaced = textOf(edit, ["old_string", "Target", "TargetContent"]);
  const replacement = textOf(edit, ["new_string", "Replacement", "ReplacementContent"]);
  if (replaced !== undefined || replacement !== undefined) return lineDiff(replaced, replacement);
  const written = textOf(edit, writtenKeys);
  return written ? `+${written.replace(/\n$/, "").replaceAll("\n", "\n+")}` : "";
}

/** "add", "update" or "delete", however an agent says it. */
export function changeKind({ kind }: FileChange): string {
  const given = isRecord(kind) ? kind.type : kind;
  const name = typeof given === "string" ? given.toLowerCase() : "update";
  return /^(?:deleted?|remove)$/.test(name) ? "delete" : name;
}

/** Where a file is after a change that moved it. */
export const movedTo = ({ kind }: FileChange): string | undefined =>
  isRecord(kind) && typeof kind.move_path === "string" ? kind.move_path : undefined;

/** How a diff begins that makes or removes a whole file. */
const wholeFileDiff =
  /^(?:diff --git .*\n(?:new|deleted) file mode |(?:--- .*\n\+\+\+ .*\n)?@@ -(?:0,0 \+|\d+(?:,\d+)? \+0,0 @@))/;

/**
 * The agent's own diff. Codex gives the text of a new or deleted file as it is, without marks, and that may
 * begin with `--- ` or be a list of `- ` lines; Claude marks what it writes.
 */
function givenDiff(change: FileChange): string {
  const given = typeof change.diff === "string" ? change.diff : "";
  // Codex tells behind the last line where the file has gone.
  const diff = movedTo(change) ? given.replace(/\n\nMoved to: .*$/, "") : given;
  const kind = changeKind(change);
  if ((kind !== "add" && kind !== "delete") || diff.trim() === "") return diff;
  const lines = diff.replace(/\n$/, "").split("\n");
  const isMarked = kind === "add" && lines.every((line) => line.startsWith("+"));
  if (isMarked || wholeFileDiff.test(diff)) return diff;
  return marked(lines, kind === "add" ? "+" : "-").join("\n");
}

const oldTextKeys = ["old_string", "oldText", "TargetContent", "Target"];
const newTextKeys = ["new_string", "newText", "ReplacementContent", "Replacement"];
const writtenKeys = ["content", "contents", "Content", "CodeContent"];

/** The first of the texts under `keys`. */
const textOf = (record: Fields, keys: readonly string[]) =>
  keys.map((key) => record[key]).find((text) => typeof text === "string");

/** Where the details of an edit stand: in the call that made it, or in the change itself. */
const editOf = (change: FileChange, item: ToolCallItem | undefined): Fields =>
  item ? parseToolCall(item).args : { ...change };

interface DiffBlock {
  start: number;
  lines: Fields[];
}

function diffBlocks({ diff_block: given }: Fields): DiffBlock[] {
  return [given].flat().flatMap((block) => {
    if (!isRecord(block) || !Array.isArray(block.lines)) return [];
    return { start: Number(block.start_line ?? 0), lines: block.lines.filter(isRecord) };
  });
}

const marks = new Map<unknown, string>([
  [LINE_ACTION_INSERT, "+"],
  [LINE_ACTION_DELETE, "-"],
]);

/** The engine's own form of an edit as diff lines. The text of one line may hold several. */
export function diffBlockLines(edit: Fields): string[] {
  return diffBlocks(edit).flatMap(({ start, lines }) => {
    const shown = lines.flatMap((line) =>
      marked((textOf(line, ["text"]) ?? "").split("\n"), marks.get(line.action) ?? " "),
    );
    const countWithout = (mark: string) => shown.filter((line) => !line.startsWith(mark)).length;
    const place = `@@ -${start},${countWithout("+")} +${start},${countWithout("-")} @@`;
    return start > 0 ? [place, ...shown] : shown;
  });
}

const contextLines = 2;
const marked = (lines: readonly string[], mark: string) => lines.map((line) => mark + line);

/** One text in place of another as diff lines, with what stands around the difference. */
export function lineDiff(before = "", after = ""): string {
  const old = before === "" ? [] : before.split("\n");
  const next = after === "" ? [] : after.split("\n");
  let start = 0;
  while (start < Math.min(old.length, next.length) && old[start] === next[start]) start += 1;
  let end = 0;
  const most = Math.min(old.length, next.length) - start;
  while (end < most && old.at(-1 - end) === next.at(-1 - end)) end += 1;

  const oldEnd = old.length - end;
  return [
    ...marked(old.slice(Math.max(0, start - contextLines), start), " "),
    ...marked(old.slice(start, oldEnd), "-"),
    ...marked(next.slice(start, next.length - end), "+"),
    ...marked(old.slice(oldEnd, oldEnd + contextLines), " "),
  ].join("\n");
}

/** All that a file holds after a change, where the change tells it. */
export function changeContentAfter(change: FileChange, item?: ToolCallItem): string | undefined {
  const edit = editOf(change, item);
  const blocks = diffBlocks(edit);
  const [block] = blocks;
  if (block && blocks.length === 1 && block.start === 0) {
    const content = block.lines
      .filter(({ action }) => action !== LINE_ACTION_DELETE)
      .map((line) => textOf(line, ["text"]) ?? "")
      .join("\n")
      .replace(/\n$/, "");
    if (content) return content;
  }
  const written = textOf(edit, writtenKeys);
  if (written) return written;
  const diff = givenDiff(change).replace(/\n$/, "");
  return isWholeFile(diff) ? diff.slice(1).replaceAll("\n+", "\n") : undefined;
}

/** Whether a diff holds nothing but added lines, as that of a file which was written as a whole. */
const isWholeFile = (diff: string) => diff.startsWith("+") && !/\n(?!\+)/.test(diff);

/** The lines of the file itself that a diff shows. */
const fileLines = (diff: string): DiffLine[] =>
  readDiffLines(diff).filter(({ kind }) => kind !== "meta" && kind !== "hunk");

/** Most diffs show early that they don't only add. */
const otherThanAddition = /(?:^|\n)(?: |-(?!-- ))/;

/** The lines of a diff that only adds, as that of a new file does. */
function addedLines(diff: string): DiffLine[] | undefined {
  if (otherThanAddition.test(diff)) return undefined;
  const lines = fileLines(diff);
  return lines.length > 0 && lines.every(({ kind }) => kind === "add") ? lines : undefined;
}

/** Two changes of one file, made one after the other, as one diff. */
export function mergeFileDiffs(earlier = "", later = ""): string {
  const [first, second] = [earlier, later].map((diff) => diff.replace(/^\n+/, "").trimEnd());
  if (!first || !second || first === second) return second || first || "";
  const created = addedLines(first);
  if (!created) return `${first}\n${second}`;
  if (isWholeFile(second)) return second;

  const changed = fileLines(second);
  const isDeleting = changed.some(({ kind }) => kind === "del");
  const context = changed.filter(({ kind, body }) => kind === "ctx" && body.trim() !== "");
  const written = created.filter(({ body }) => body.trim() !== "");
  const isWhole = context.length > 0 && context.length >= written.length;
  if (isDeleting || !isWhole) return `${first}\n${second}`;
  // The later diff shows the whole new file, so every line of it is an addition.
  return changed.map(({ body }) => `+${body}`).join("\n");
}

const webDocument = /^\s*(?:<!doctype\s+html|<html[\s>]|<svg[\s>])/i;

/** The page or drawing that a diff holds whole; nothing when it holds only a part. */
export function documentFromDiff(diff: string, side: "new" | "old" = "new"): string | undefined {
  const changed = side === "new" ? "add" : "del";
  const lines = fileLines(diff).filter(({ kind }) => kind === changed || kind === "ctx");
  if (!lines.some(({ kind }) => kind === changed)) return undefined;
  const text = lines.map(({ body }) => body).join("\n");
  return webDocument.test(text) ? text : undefined;
}
