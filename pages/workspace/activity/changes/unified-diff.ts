import { changeDiffText } from "../../canvas/change-diff.ts";
import type { FileChange } from "../../canvas/change-diff.ts";
import type { ToolCallItem } from "../../tools/tool-call.ts";
import { codeLanguageOf } from "../../transcript/code/languages.ts";
import type { DiffLine } from "../../transcript/code/diff-lines.ts";

/** A diff with its lines counted. */
export interface ParsedDiff {
  added: number;
  removed: number;
  lines: readonly DiffLine[];
}

const nothing: ParsedDiff = { added: 0, removed: 0, lines: [] };

/** Rows, badges and cards read the same diffs at each drawing. */
const known = new Map<string, ParsedDiff>();
const most = 256;
const longest = 200_000;

const hunk = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/;

/**
 * The lines of a change, with their numbers: from 1, unless the diff itself says where each part
 * begins.
 */
export function parseUnifiedDiff(text: string, path = ""): ParsedDiff {
  if (text.trim() === "") return nothing;
  const key = `${path}\n${text}`;
  const earlier = known.get(key);
  if (earlier) return earlier;
  const diff = readDiff(text.replaceAll("\r\n", "\n").replace(/\n+$/, ""), codeLanguageOf(path));
  if (text.length <= longest) {
    const [oldest] = known.keys();
    if (known.size >= most && oldest !== undefined) known.delete(oldest);
    known.set(key, diff);
  }
  return diff;
}

function readDiff(text: string, language: string | undefined): ParsedDiff {
  const given = text.split("\n");
  const first = given.some((line) => hunk.test(line)) ? 0 : 1;
  let [oldNo, newNo] = [first, first];
  let [added, removed] = [0, 0];

  /** Before the first part of a diff no line has a number. */
  const number = (name: "oldNo" | "newNo") => {
    const value = name === "oldNo" ? oldNo : newNo;
    if (value === 0) return {};
    if (name === "oldNo") oldNo += 1;
    else newNo += 1;
    return { [name]: value };
  };

  const lines = given.map((line): DiffLine => {
    const start = hunk.exec(line);
    if (start) {
      [oldNo, newNo] = [Number(start[1]), Number(start[2])];
      return { kind: "hunk", sign: "@@", body: line };
    }
    if (/^(?:\+\+\+|---|diff |index )/.test(line)) return { kind: "meta", sign: "", body: line };
    if (line.startsWith("+")) {
      added += 1;
      return { kind: "add", sign: "+", body: line.slice(1), ...number("newNo"), language };
    }
    if (line.startsWith("-")) {
      removed += 1;
      return { kind: "del", sign: "−", body: line.slice(1), ...number("oldNo"), language };
    }
    const numbers = { ...number("oldNo"), ...number("newNo") };
    return { kind: "ctx", sign: " ", body: line.replace(/^ /, ""), ...numbers, language };
  });
  return { added, removed, lines };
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
