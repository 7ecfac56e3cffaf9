import type { ToolCallItem } from "../tools/tool-call.ts";
import { changeDiffText } from "./change-diff.ts";
import type { FileChange } from "./change-diff.ts";
import { parseDiff } from "./parsed-diff.ts";
import type { ParsedDiff } from "./parsed-diff.ts";

const nothing: ParsedDiff = { added: 0, removed: 0, lines: [] };

/** Rows, badges and cards read the same diffs at each drawing. */
const known = new Map<string, ParsedDiff>();
const most = 256;
const longest = 200_000;

/**
 * The lines of a change, with their numbers: from 1, unless the diff itself says where each part
 * begins.
 */
export function parseUnifiedDiff(text: string, path = ""): ParsedDiff {
  if (text.trim() === "") return nothing;
  const key = `${path}\n${text}`;
  const earlier = known.get(key);
  if (earlier) return earlier;
  const diff = parseDiff(text.replaceAll("\r\n", "\n").replace(/\n+$/, ""), "change", path);
  if (text.length <= longest) {
    const [oldest] = known.keys();
    if (known.size >= most && oldest !== undefined) known.delete(oldest);
    known.set(key, diff);
  }
  return diff;
}

const texts = new WeakMap<FileChange, { item: ToolCallItem | undefined; text: string }>();

/** The diff of a change, made once for each state of it. */
export function itemDiffText(change: FileChange, item?: ToolCallItem): string {
  const earlier = texts.get(change);
  if (earlier && earlier.item === item) return earlier.text;
  const text = changeDiffText(change, item);
  texts.set(change, { item, text });
  return text;
}
