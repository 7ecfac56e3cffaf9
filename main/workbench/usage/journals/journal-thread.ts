import { isRecord } from "@zundra/protocol/values";
import { antigravityJournal } from "./antigravity-journal.ts";
import { claudeJournal } from "./claude-journal.ts";
import { codexJournal } from "./codex-journal.ts";
import {
  type JournalAgent,
  type JournalCursor,
  type JournalFormat,
  type JournalSurroundings,
  newCursor,
} from "./journal-cursor.ts";
import type {
  JournalAnswer,
  JournalFile,
  JournalList,
  JournalOrder,
  JournalPart,
  ListOrder,
  ReadOrder,
} from "./journal-orders.ts";

// The build makes one script of this module, to run in a thread, and a script can't import these.
const {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
} = process.getBuiltinModule("node:fs");
const path = process.getBuiltinModule("node:path");
const { createHash } = process.getBuiltinModule("node:crypto");
const { parentPort } = process.getBuiltinModule("node:worker_threads");

const longestLine = 2 * 1024 * 1024;
const readAtOnce = 256 * 1024;
const deepest = 8;
/** What one answer may tell of: more would hold the program up when it arrives. */
const mostUses = 500;
const lineFeed = 10;
// Without O_NONBLOCK, a pipe that took a journal's place would hold the thread for ever.
const withoutFollowing =
  constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

const formats: Readonly<Record<JournalAgent, JournalFormat>> = {
  codex: codexJournal,
  claude: claudeJournal,
  antigravity: antigravityJournal,
};
const folders = { codex: ["sessions", "archived_sessions"], claude: ["projects"] } as const;

const hash = (text: string) => createHash("sha256").update(text).digest("hex");

parentPort?.on("message", (order: JournalOrder) => parentPort.postMessage(answer(order), []));

function answer(order: JournalOrder): JournalAnswer {
  try {
    return order.kind === "list" ? { list: list(order) } : { part: read(order) };
  } catch (error) {
    return { error: String(error) };
  }
}

/** Meets the journals in the same order each time. */
function list({ agent, homes, skip, most }: ListOrder): JournalList {
  const found = agent === "antigravity" ? conversationsIn(homes) : journalsIn(agent, homes);
  const files: JournalFile[] = [];
  let met = 0;
  for (const file of found) {
    met += 1;
    if (met <= skip) continue;
    if (files.length >= most) return { files, isCut: true };
    files.push(file);
  }
  return { files, isCut: false };
}

function* journalsIn(agent: "codex" | "claude", homes: readonly string[]): Generator<JournalFile> {
  for (const home of homes) {
    for (const folder of folders[agent]) yield* walk(path.join(realpathSync(home), folder), 0);
  }
}

function* walk(place: string, depth: number): Generator<JournalFile> {
  const status = statusOf(place);
  if (status?.isDirectory()) {
    if (depth > deepest) return;
    for (const name of namesIn(place)) yield* walk(path.join(place, name), depth + 1);
  } else if (place.endsWith(".jsonl")) {
    yield* fileAt(place);
  }
}

/** Each conversation has a folder of its own; newer ones keep their journal in a hidden one. */
function* conversationsIn(homes: readonly string[]): Generator<JournalFile> {
  for (const home of homes) {
    const brain = path.join(realpathSync(home), "brain");
    if (!lstatSync(brain, { throwIfNoEntry: false })?.isDirectory()) continue;
    for (const name of namesIn(brain)) {
      const folder = path.join(brain, name);
      const places = [
        path.join(".system_generated", "logs", "transcript.jsonl"),
        "transcript.jsonl",
      ];
      for (const place of places) {
        const [file] = hasNoLink(folder, place) ? fileAt(path.join(folder, place)) : [];
        if (!file) continue;
        yield file;
        break;
      }
    }
  }
}

function hasNoLink(folder: string, place: string): boolean {
  let at = folder;
  return [".", ...place.split(path.sep)].every((name) => {
    at = path.join(at, name);
    return lstatSync(at, { throwIfNoEntry: false })?.isSymbolicLink() === false;
  });
}

function* fileAt(file: string): Generator<JournalFile> {
  const status = statusOf(file);
  if (!status?.isFile()) return;
  yield { path: file, size: status.size, identity: `${status.dev}:${status.ino}` };
}

/** Nothing for what goes away, or can't be reached. Links are not followed. */
function statusOf(place: string) {
  try {
    return lstatSync(place);
  } catch {
    return undefined;
  }
}

/** A folder that goes away, or can't be read, has none. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter((name) => !name.startsWith("."))
      .toSorted();
  } catch {
    return [];
  }
}

/** Reads on from the cursor. A line that isn't finished is read again when it is. */
function read({ agent, path: place, cursor: reached, allowance }: ReadOrder): JournalPart {
  const file = openSync(place, withoutFollowing);
  try {
    const { dev, ino } = fstatSync(file);
    const identity = `${dev}:${ino}`;
    if (identity !== reached.identity) throw new Error("Another file took its place.");
    const isSame = reached.discarding || isAfterLine(file, reached.offset);
    const cursor = isSame ? reached : newCursor(identity);
    const surroundings = { hash, defaultSession: defaultSessionOf(place) };
    return readLines(file, cursor, allowance, formats[agent], surroundings);
  } finally {
    closeSync(file);
  }
}

function readLines(
  file: number,
  cursor: JournalCursor,
  allowance: number,
  format: JournalFormat,
  surroundings: JournalSurroundings,
): JournalPart {
  const part: JournalPart = { cursor, uses: [], skipped: 0 };
  const take = (text: string) => {
    if (!format.words.test(text)) return;
    const line = parse(text);
    const use = line && format.read(line, cursor, surroundings);
    if (use && isCredible(use.occurredAt)) part.uses.push(use);
    else if (use || !line) part.skipped += 1;
  };
  const end = cursor.offset + allowance;
  const buffer = Buffer.allocUnsafe(readAtOnce);
  let pieces: Buffer[] = [];
  let held = 0;
  for (let at = cursor.offset; at < end;) {
    const count = readSync(file, buffer, 0, Math.min(buffer.length, end - at), at);
    if (count === 0) break;
    for (let from = 0; from < count;) {
      const stop = buffer.subarray(0, count).indexOf(lineFeed, from);
      const piece = buffer.subarray(from, stop < 0 ? count : stop);
      held += piece.length;
      if (held > longestLine) cursor.discarding = true;
      if (cursor.discarding) pieces = [];
      else pieces.push(stop < 0 ? Buffer.from(piece) : piece);
      if (stop < 0) break;
      if (cursor.discarding) part.skipped += 1;
      else take(Buffer.concat(pieces).toString());
      cursor.line += 1;
      cursor.offset = at + stop + 1;
      cursor.discarding = false;
      pieces = [];
      held = 0;
      from = stop + 1;
      if (part.uses.length >= mostUses) return part;
    }
    at += count;
    // It need not be read again only to be dropped.
    if (cursor.discarding) cursor.offset = at;
  }
  return part;
}

/** A journal only grows: where a line had ended, one ends still. */
function isAfterLine(file: number, offset: number): boolean {
  const before = Buffer.alloc(1);
  return offset === 0 || (readSync(file, before, 0, 1, offset - 1) === 1 && before[0] === lineFeed);
}

/** A clock that was wrong would make months and years in which nobody was here. */
const isCredible = (time: string): boolean =>
  time >= "2020" && Date.parse(time) < Date.now() + 86_400_000;

function parse(text: string): Record<string, unknown> | undefined {
  try {
    const line: unknown = JSON.parse(text);
    return isRecord(line) ? line : undefined;
  } catch {
    return undefined;
  }
}

/** The conversation's folder, which lies in "brain", or else the one that holds the journal. */
function defaultSessionOf(file: string): string {
  const segments = file.split(path.sep);
  return (
    segments[segments.lastIndexOf("brain") + 1 || Infinity] ?? path.basename(path.dirname(file))
  );
}
