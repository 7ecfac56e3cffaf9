export interface OfficeSheet {
  name: string;
  /** Never empty. */
  headers: string[];
  /** Each as long as `headers`. */
  rows: string[][];
  /** There are more rows or columns. */
  truncated?: boolean;
}

export interface OfficeTable {
  headers: string[];
  rows: string[][];
}

export interface OfficeSlide {
  /** Its place in the deck, counted from 1. */
  index: number;
  title: string;
  subtitle?: string;
  bullets: string[];
  tables?: OfficeTable[];
  notes?: string;
}

export interface WorkbookPreview {
  sheets: OfficeSheet[];
  /** The first sheet as comma-separated values. */
  content: string;
}

export interface DocumentPreview {
  /** As light Markdown. */
  content: string;
}

export interface PresentationPreview {
  slides: OfficeSlide[];
  /** An outline in Markdown. */
  content: string;
}

export type OfficePreview = WorkbookPreview | DocumentPreview | PresentationPreview;

/** Cuts or fills the rows to the longest. */
export function sameWidth(rows: readonly string[][]): string[][] {
  const width = rows.reduce((widest, { length }) => Math.max(widest, length), 0);
  return rows.map((row) => Array.from({ length: width }, (_, column) => row[column] ?? ""));
}
