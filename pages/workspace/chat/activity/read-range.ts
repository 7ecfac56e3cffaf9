import { isImagePath, toolLineRange } from "../../facts/paths/tool-paths.ts";
import type { LineRange } from "../../facts/paths/tool-paths.ts";
import { parseToolCall } from "../../facts/tools/tool-call.ts";
import type { ParsedToolCall } from "../../facts/tools/tool-call.ts";
import type { ToolActivityItem } from "./activity-records.ts";
import { outputText } from "./result-text.ts";

/** Which lines of a file a call read. */
export interface ReadRange {
  requested?: LineRange;
  /** What the output proves, or else what was asked for. */
  range?: LineRange;
  /** The output tells which lines it holds. */
  recorded: boolean;
  /** The number of lines of a file that was read whole. */
  fullLines?: number;
}

export interface ReadResultRange extends ReadRange {
  /** The lines that were read, without their numbers. */
  content?: string;
}

export function readResultRange(item: ToolActivityItem, path = ""): ReadResultRange {
  const read = readRangeOf(item, path);
  if (!read.recorded || !read.range) return read;
  const lines = outputText(item).matchAll(/\n\d+: ([^\n]*)/g);
  return { ...read, content: Array.from(lines, ([, line]) => line).join("\n") };
}

/** The same without the lines themselves. */
export function readRangeOf(
  item: ToolActivityItem,
  path: string,
  { rawName, args }: ParsedToolCall = parseToolCall(item),
): ReadRange {
  if (isImagePath(path)) return { recorded: false };
  const requested = summaryRange(args.toolSummary) ?? toolLineRange(args, path);
  const output = outputText(item);
  const header = /(?:^|\n)Showing lines (\d+) to (\d+)/.exec(output);
  const [start, end] = [Number(header?.[1] ?? 0), Number(header?.[2] ?? 0)];
  if (!header || start < 1 || end < start) {
    const isView = /view_file$/i.test(rawName);
    return { requested, range: isView ? undefined : requested, recorded: false };
  }

  if (!holdsLines(output.slice(header.index + 1), start, end)) return { requested, recorded: true };
  const total = Number(/(?:^|\n)Total Lines: (\d+)/.exec(output)?.[1]);
  const isWhole = start === 1 && total === end;
  return {
    requested,
    range: { start, end },
    recorded: true,
    ...(isWhole && { fullLines: total }),
  };
}

/** Whether the numbered lines of an output are those from `start` to `end`, and no others. */
function holdsLines(text: string, start: number, end: number): boolean {
  const numbered = /\d+: /y;
  let next = start;
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) {
    numbered.lastIndex = at + 1;
    // A look at the expected number spares nearly every line the pattern.
    if (text.startsWith(`${next}: `, at + 1)) next += 1;
    else if (numbered.test(text)) return false;
  }
  return next === end + 1;
}

function summaryRange(summary: unknown): LineRange | undefined {
  const match = typeof summary === "string" && /lines (\d+) ?[-–—] ?(\d+)/i.exec(summary);
  return match ? { start: Number(match[1]), end: Number(match[2]) } : undefined;
}
