import { parse, stringify } from "smol-toml";

type TomlValue = string | number | boolean;
/** Keys by the table in which they stand; those of no table under "". */
export type TomlTables = Readonly<Record<string, Readonly<Record<string, TomlValue>>>>;

/** A file that is in order, but has a table in one line, where nothing can be added. */
export class ClosedTableError extends Error {
  override name = "ClosedTableError";
}

/**
 * Adds keys to a TOML file and leaves all else as it was written, comments too. Fails when the file is
 * damaged, or has one of the keys in a way that can't be added to.
 */
export function withTomlKeys(text: string, tables: TomlTables): string {
  parse(text);
  const lines = text === "" ? [] : text.replace(/\n$/, "").split("\n");
  for (const [table, keys] of Object.entries(tables)) {
    const added = stringify(keys).trim().split("\n");
    const header = headerOf(table, lines);
    if (table === "") lines.unshift(...added, ...(lines.length > 0 ? [""] : []));
    else if (header >= 0) lines.splice(header + 1, 0, ...added);
    else lines.push(...(lines.length > 0 ? [""] : []), `[${table}]`, ...added);
  }
  const after = `${lines.join("\n")}\n`;
  try {
    parse(after);
  } catch (cause) {
    const [table = ""] = Object.keys(tables).filter(Boolean);
    throw new ClosedTableError(table.split(".", 1)[0], { cause });
  }
  return after;
}

/**
 * Takes keys out again, whatever their values are now, and tables that are empty without them. Where no
 * line is left as it stands in `written`, the table is its owner's alone by now.
 */
export function withoutTomlKeys(
  text: string,
  tables: Readonly<Record<string, readonly string[]>>,
  written: string,
): string {
  const ours = new Set(written.split("\n").map(withoutSpace));
  let lines = text.split("\n");
  for (const [name, keys] of Object.entries(tables)) {
    const read = readLines(lines);
    const isKey = (index: number) => {
      const { table, key } = read[index]!;
      return table === name && key !== undefined && keys.includes(key);
    };
    if (!lines.some((line, index) => isKey(index) && ours.has(withoutSpace(line)))) continue;
    lines = lines.filter((_line, index) => !isKey(index));
    if (name !== "") removeEmptyTable(lines, name);
    else if (lines[0]?.trim() === "") lines.shift();
  }
  return lines.join("\n");
}

/** An editor may have other line ends, or align what it saves. */
const withoutSpace = (line: string): string => line.replaceAll(/\s/g, "");

/** With the blank line before it. */
function removeEmptyTable(lines: string[], name: string): void {
  const start = headerOf(name, lines);
  if (start < 0) return;
  const next = lines.findIndex((line, index) => index > start && line.trim() !== "");
  if (next >= 0 && !readLines(lines)[next]!.isHeader) return;
  const blank = start > 0 && lines[start - 1]!.trim() === "" ? 1 : 0;
  lines.splice(start - blank, 1 + blank);
}

const headerOf = (name: string, lines: readonly string[]): number =>
  readLines(lines).findIndex(({ isHeader, table }) => isHeader && table === name);

interface Line {
  /** In which it stands, or which begins with it. */
  table: string;
  isHeader: boolean;
  key?: string | undefined;
}

function readLines(lines: readonly string[]): Line[] {
  const inText = linesInTexts(lines);
  let table = "";
  return lines.map((line, index) => {
    if (inText.has(index)) return { table, isHeader: false };
    const header = headerForm.exec(line)?.[1]?.trim();
    table = header ?? table;
    return { table, isHeader: header !== undefined, key: /^\s*([\w-]+)\s*=/.exec(line)?.[1] };
  });
}

/** A bracket in quotes belongs to the name. */
const headerForm = /^\s*\[{1,2}((?:"(?:\\.|[^"\\])*"|'[^']*'|[^\]"'])+)\]{1,2}\s*(?:#.*)?$/;

const texts = /"""(?:\\[^]|[^\\])*?"""|'''[^]*?'''|"(?:\\.|[^"\\\n])*"|'[^'\n]*'|#.*|\n/g;

/** Lines that begin within a text: whatever they look like, they are neither tables nor keys. */
function linesInTexts(lines: readonly string[]): Set<number> {
  const found = new Set<number>();
  let line = 0;
  for (const [token] of lines.join("\n").matchAll(texts)) {
    const breaks = token.split("\n").length - 1;
    for (let more = 1; more <= breaks; more += 1) {
      line += 1;
      if (token !== "\n") found.add(line);
    }
  }
  return found;
}
