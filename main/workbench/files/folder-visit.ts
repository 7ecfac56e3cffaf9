import type { FoundLine } from "./line-search.ts";

/** Bounds of one search. The first two are in bytes. */
export const searchLimits = {
  file: 2 * 1024 * 1024,
  read: 40 * 1024 * 1024,
  matches: 300,
} as const;

/** Small enough that several threads share a large folder, and that none is late to hear of a stop. */
export const filesAtOnce = 200;

/** What all threads that work for one search know. */
export interface SearchOrder {
  query: string;
  isExpression: boolean;
  /** Its one number is 1 once the search is over, for whatever reason. */
  over: Int32Array<SharedArrayBuffer>;
}

export interface VisitOrder {
  search: SearchOrder;
  /** Its real path. Without a folder, only the expression is prepared, which can take long. */
  folder?: string;
  /** Only these files. Otherwise the folder's first ones, and a list of what else is in it. */
  files?: readonly string[];
}

/** What a thread has found in a folder, or in some of its files. */
export interface Visit {
  folders: string[];
  /** Files that were not looked at yet. */
  rest: string[];
  /** The size of each file that was read. */
  sizes: number[];
  /** In order; `file` counts in `sizes`. */
  found: (FoundLine & { file: number; name: string })[];
  /** Something could not be read. */
  isPartial: boolean;
  isInvalidExpression?: true;
}

export const emptyVisit = (): Visit => ({
  folders: [],
  rest: [],
  sizes: [],
  found: [],
  isPartial: false,
});
