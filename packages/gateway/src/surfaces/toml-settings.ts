import { parse, stringify } from "smol-toml";

type TomlValue = string | number | boolean;
/** Keys by the table in which they stand; those of no table under "". */
export type TomlTables = Readonly<Record<string, Readonly<Record<string, TomlValue>>>>;

/**
 * Adds keys to a TOML file and leaves all else as it was written, comments too. Fails when the file is
 * damaged, or has one of the keys in a way that can't be added to.
 */
export function withTomlKeys(text: string, tables: TomlTables): string {
  parse(text);
  const lines = text === "" ? [] : text.trimEnd().split("\n");
  for (const [table, keys] of Object.entries(tables)) {
    const added = stringify(keys).trim().split("\n");
    const header = headers(lines).indexOf(table);
    if (table === "") lines.unshift(...added, ...(lines.length > 0 ? [""] : []));
    else if (header >= 0) lines.splice(header + 1, 0, ...added);
    else lines.push(...(lines.length > 0 ? [""] : []), `[${table}]`, ...added);
  }
  const after = `${lines.join("\n")}\n`;
  parse(after);
  return after;
}

/** Takes keys out again, whatever their values are now, and tables that are empty without them. */
export function withoutTomlKeys(
  text: string,
  tables: Readonly<Record<string, readonly string[]>>,
): string {
  const lines = text.split("\n");
  const begun = headers(lines);
  let table = "";
  const kept = lines.filter((line, index) => {
    table = begun[index] ?? table;
    const key = /^\s*([\w-]+)\s*=/.exec(line)?.[1];
    return key === undefined || !tables[table]?.includes(key);
  });
  for (const name of Object.keys(tables)) removeEmptyTable(kept, name);
  return kept.join("\n").replace(/^\n+/, "");
}

/** With the blank line before it. */
function removeEmptyTable(lines: string[], name: string): void {
  const begun = headers(lines);
  const start = begun.indexOf(name);
  if (start < 0) return;
  const next = lines.findIndex((line, index) => index > start && line.trim() !== "");
  if (next >= 0 && begun[next] === undefined) return;
  const blank = start > 0 && lines[start - 1]!.trim() === "" ? 1 : 0;
  lines.splice(start - blank, 1 + blank);
}

/** For each line the name of the table that begins there. What looks so in a text of several lines is none. */
function headers(lines: readonly string[]): (string | undefined)[] {
  let quote: string | undefined;
  return lines.map((line) => {
    const isText = quote !== undefined;
    for (const [found] of line.matchAll(/"""|'''/g)) {
      if (quote === undefined) quote = found;
      else if (quote === found) quote = undefined;
    }
    return isText ? undefined : /^\s*\[+\s*([^\]]+?)\s*\]+\s*(?:#.*)?$/.exec(line)?.[1];
  });
}
