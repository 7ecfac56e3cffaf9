import type { UsageRecordInput } from "../usage-event.ts";
import type { JournalAgent, JournalCursor } from "./journal-cursor.ts";

/** What the thread that reads journals is asked, and how it answers. */
export type JournalOrder = ListOrder | ReadOrder;

export interface ListOrder {
  kind: "list";
  agent: JournalAgent;
  homes: readonly string[];
  /** So many of the journals were met in earlier passes. */
  skip: number;
  most: number;
}

export interface JournalFile {
  /** Without links. */
  path: string;
  size: number;
  identity: string;
}

export interface JournalList {
  files: JournalFile[];
  /** There are more than were asked for. */
  isCut: boolean;
}

export interface ReadOrder {
  kind: "read";
  agent: JournalAgent;
  path: string;
  cursor: JournalCursor;
  /** In bytes. */
  allowance: number;
}

export interface JournalPart {
  cursor: JournalCursor;
  uses: UsageRecordInput[];
  /** Lines that are too long, or no records. */
  skipped: number;
}

export type JournalAnswer = { list: JournalList } | { part: JournalPart } | { error: string };
