/** A row that may hold something. */
export interface SheetRow {
  /** Counted from 1, as people do. */
  number: number;
  /** By their column, with holes where there is none. Read only when asked for, since that takes longest. */
  cells: () => string[];
}

export interface Sheet {
  name: string;
  /** Found one by one: a sheet can have a million. */
  rows: () => Iterable<SheetRow>;
}

/** No spreadsheet program has more. */
export const mostColumns = 16_384;

/** The column of a reference such as "AB7", counted from 0. */
export function columnIndexOf(reference: string): number {
  let column = 0;
  for (const letter of reference
    .toUpperCase()
    .replace(/[^A-Z]/g, "")
    .slice(0, 4)
    .split("")) {
    column = column * 26 + letter.charCodeAt(0) - 64;
  }
  return Math.max(0, column - 1);
}

/** The other way round: "AB" for 27. */
export function columnName(index: number): string {
  const before = Math.floor(index / 26);
  return (before > 0 ? columnName(before - 1) : "") + String.fromCharCode(65 + (index % 26));
}
