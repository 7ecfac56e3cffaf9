import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { stateFolder } from "./home.ts";
import type { Content } from "./model.ts";

/** What a conversation keeps between processes. */
export interface StoredConversation {
  id: string;
  cwd: string;
  history: Content[];
  /** Steps so far: each message, answer and call is one. */
  steps: number;
  /** The chosen value of each option. */
  options: Record<string, string>;
}

const fileOf = (home: string, id: string) => join(stateFolder(home), "conversations", `${id}.json`);

export function saveConversation(home: string, conversation: StoredConversation): void {
  const file = fileOf(home, conversation.id);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(`${file}.new`, JSON.stringify(conversation), { mode: 0o600 });
  renameSync(`${file}.new`, file);
}

/** Nothing of a conversation that this home doesn't know. */
export function findConversation(home: string, id: string): StoredConversation | undefined {
  const file = fileOf(home, id);
  if (!/^[\w-]+$/.test(id) || !existsSync(file)) return undefined;
  const conversation = JSON.parse(readFileSync(file, "utf8")) as StoredConversation;
  closeOpenCalls(conversation.history);
  return conversation;
}

/** A killed process leaves calls without a result, which no model takes back. */
function closeOpenCalls(history: Content[]): void {
  const calls = history.at(-1)?.parts.flatMap(({ functionCall }) => functionCall ?? []) ?? [];
  if (calls.length === 0) return;
  const parts = calls.map(({ id, name }) => ({
    functionResponse: { ...(id && { id }), name, response: { error: "Interrupted." } },
  }));
  history.push({ role: "user", parts });
}

export interface TranscriptRow {
  step_index: number;
  type: string;
  status: string;
  content: string;
  source: "USER_EXPLICIT" | "MODEL";
  model?: string;
}

export const transcriptOf = (home: string, id: string) =>
  join(stateFolder(home), "brain", id, ".system_generated/logs/transcript.jsonl");

export function writeTranscript(home: string, id: string, row: TranscriptRow): void {
  const file = transcriptOf(home, id);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  appendFileSync(file, `${JSON.stringify({ ...row, created_at: new Date().toISOString() })}\n`);
}
