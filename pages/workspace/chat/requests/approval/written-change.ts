import { isRecord } from "@zundra/protocol/values";
import { diffBlockLines, lineDiff } from "../../../facts/changes/change-diff.ts";

type Fields = Record<string, unknown>;

/** What a call would write, and what else it says. */
export interface WrittenChange {
  /** A new content as it is, an edit as a diff. */
  text?: string;
  isEdit: boolean;
  rest: Fields;
}

/** How agents name an old text and the new one. */
const editKeys = [
  ["old_string", "new_string"],
  ["oldText", "newText"],
  ["TargetContent", "ReplacementContent"],
  ["Target", "Replacement"],
] as const;
const editLists = ["edits", "ReplacementChunks"] as const;
const contentKeys = ["CodeContent", "content", "Content", "contents"] as const;

const isEmpty = (records: readonly Fields[]) =>
  records.every((record) => Object.keys(record).length === 0);

export function writtenChange(args: Fields): WrittenChange {
  return blockChange(args) ?? listChange(args) ?? editChange(args) ?? newContent(args);
}

function editChange(args: Fields): (WrittenChange & { text: string }) | undefined {
  for (const [oldKey, newKey] of editKeys) {
    const { [oldKey]: before, [newKey]: after, ...rest } = args;
    if (typeof after !== "string") continue;
    if (before !== undefined && typeof before !== "string") continue;
    return { text: lineDiff(before, after), isEdit: true, rest };
  }
  return undefined;
}

/** Several edits in one call. What they say besides their texts, such as "everywhere", is kept. */
function listChange(args: Fields): WrittenChange | undefined {
  for (const key of editLists) {
    const { [key]: list, ...rest } = args;
    if (!Array.isArray(list) || list.length === 0) continue;
    const edits = list.map((edit) => (isRecord(edit) ? editChange(edit) : undefined));
    if (!edits.every((edit) => edit !== undefined)) continue;
    const others = edits.map((edit) => edit.rest);
    return {
      text: edits.map(({ text }) => text).join("\n@@\n"),
      isEdit: true,
      rest: isEmpty(others) ? rest : { ...rest, [key]: others },
    };
  }
  return undefined;
}

/** The engine's own form: lines that are marked as added, removed or unchanged. */
function blockChange(args: Fields): WrittenChange | undefined {
  const { diff_block, ...rest } = args;
  const blocks = [diff_block].flat();
  if (!blocks.every(isPlainBlock)) return undefined;
  const others = blocks.map(({ start_line: _start, lines: _lines, ...other }) => other);
  return {
    text: diffBlockLines({ diff_block }).join("\n"),
    isEdit: true,
    rest: isEmpty(others) ? rest : { ...rest, diff_block: others },
  };
}

/** Whether the diff tells all that the lines of a block say. */
const isPlainBlock = (block: unknown): block is Fields =>
  isRecord(block) && Array.isArray(block.lines) && block.lines.every(isPlainLine);

function isPlainLine(line: unknown): boolean {
  if (!isRecord(line)) return false;
  const { action: _, text, ...other } = line;
  return (text === undefined || typeof text === "string") && isEmpty([other]);
}

function newContent(args: Fields): WrittenChange {
  const key = contentKeys.find((name) => typeof args[name] === "string");
  if (!key) return { isEdit: false, rest: args };
  const { [key]: text, ...rest } = args;
  return { text: text as string, isEdit: false, rest };
}
