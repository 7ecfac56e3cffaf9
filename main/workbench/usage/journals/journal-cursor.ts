import type { UsageCounters } from "../usage-counters.ts";
import type { UsageRecordInput } from "../usage-event.ts";

/** The tools that keep a journal of each session on this computer. */
export const journalAgents = ["codex", "claude", "antigravity"] as const;
export type JournalAgent = (typeof journalAgents)[number];

/**
 * How far a journal was read, and what its next lines need of those before. It is kept: numbers, flags,
 * digests and names of models alone.
 */
export interface JournalCursor {
  format: 1;
  /** Which file it was: another one that took its place is read from its beginning. */
  identity: string;
  /** In bytes, up to the end of the last whole line. */
  offset: number;
  line: number;
  /** Inside a line that is too long, whose end wasn't seen yet. */
  discarding: boolean;
  /** A line has shown that it is a session of the agent. */
  recognized: boolean;
  sessionKey?: string;
  provider?: string;
  model?: string;
  turnKey?: string;
  /** Grown from another session, with whose running total its own begins. */
  branch?: "fork" | "helper";
  /** Each request is told by itself, too, so that the running total tells nothing new. */
  tellsRequests?: boolean;
  total?: UsageCounters;
}

export const newCursor = (identity: string): JournalCursor => ({
  format: 1,
  identity,
  offset: 0,
  line: 0,
  discarding: false,
  recognized: false,
});

export interface JournalSurroundings {
  /** A digest, in place of what may tell something. */
  hash: (text: string) => string;
  /** Names the session where its lines don't. */
  defaultSession: string;
}

/** Takes one line in, and gives what was used, if the line tells of that. Moves the cursor's facts on. */
export type ReadJournalLine = (
  line: Record<string, unknown>,
  cursor: JournalCursor,
  surroundings: JournalSurroundings,
) => UsageRecordInput | undefined;

export interface JournalFormat {
  /** Lines without any of these words are of no account; they need not be parsed. */
  words: RegExp;
  read: ReadJournalLine;
}

export const sessionKeyOf = (hash: (text: string) => string, ...ids: string[]): string =>
  hash(["native", ...ids].join("\0"));
