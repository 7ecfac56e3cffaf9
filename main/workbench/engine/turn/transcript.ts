import { readFile, realpath } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import { lstat } from "node:fs/promises";
import { isRecord } from "@zundra/protocol/values";
import { isInside } from "../../../files/inside.ts";

const largestFile = 64 * 1024 * 1024;
const unbound = "Zundra could not bind the background result to its native conversation.";
const unreadable = "Zundra's native conversation data is redirected or exceeds its reading limit.";

export interface TranscriptRow {
  step_index: number;
  type?: unknown;
  status?: unknown;
  content?: unknown;
}

/** What the engine itself has written down of a conversation, from a step on. */
export async function readTranscript(
  told: string | undefined,
  { home, id }: { home: string; id: string },
  firstStep: number,
): Promise<TranscriptRow[]> {
  const path = told && join(dirname(told), basename(told).replace("transcript_full", "transcript"));
  const real = path && (await realpath(path).catch(() => undefined));
  const isOurs =
    real &&
    isInside(home, real) &&
    basename(real) === "transcript.jsonl" &&
    relative(home, real).split(sep).includes(id);
  if (!path || !isOurs) throw new Error(unbound);
  const status = await lstat(path);
  if (!status.isFile() || status.size > largestFile) throw new Error(unreadable);
  const lines = (await readFile(path, "utf8")).split("\n");
  // What stands behind the last line feed is still being written.
  return lines.slice(0, -1).flatMap((line) => {
    const row: unknown = line.trim() === "" ? undefined : JSON.parse(line);
    if (!isRecord(row) || !Number.isSafeInteger(row.step_index)) return [];
    const { step_index: step } = row;
    return (step as number) >= firstStep ? [row as unknown as TranscriptRow] : [];
  });
}
