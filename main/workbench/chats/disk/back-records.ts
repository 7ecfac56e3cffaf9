import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { BackRecord } from "@zundra/protocol/records/back-record";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WayBack } from "@zundra/protocol/records/way-back";
import { isRecord } from "@zundra/protocol/values";
import { replaceFileInSteps } from "@zundra/system/replace-file";

const nameOf = (id: string) => `chat.back-${id}.json`;

/** What steps back have taken from a chat lies beside it, a file for each. The chat's `wayBack` names those that count. */
export async function writeBackRecord(
  directory: string,
  chatId: string,
  id: string,
  record: BackRecord,
): Promise<void> {
  await replaceFileInSteps(join(directory, chatId, nameOf(id)), textOf(record));
}

export function readBackRecord(directory: string, chatId: string, id: string): BackRecord {
  const text = readFileSync(join(directory, chatId, nameOf(id)), "utf8");
  const record: unknown = JSON.parse(text);
  const isWhole = isRecord(record) && Array.isArray(record.turns) && Array.isArray(record.files);
  if (!isWhole) throw new Error("What the step back has taken is damaged.");
  return record as unknown as BackRecord;
}

/** Removes those that the chat doesn't name. What fails is left to the next time. */
export function removeOtherBackRecords(
  directory: string,
  { id, wayBack }: Pick<ChatRecord, "id" | "wayBack">,
): void {
  const named = new Set(stepsOf(wayBack).map(nameOf));
  try {
    for (const name of readdirSync(join(directory, id))) {
      if (name.startsWith("chat.back-") && !named.has(name)) rmSync(join(directory, id, name));
    }
  } catch {
    // Nobody reads them any more.
  }
}

/** The steps that can still be taken back, by their ids. */
export const stepsOf = (wayBack: WayBack | undefined): string[] =>
  wayBack ? [...wayBack.undo, ...wayBack.redo].map(({ id }) => id) : [];

/** In parts, since a chat can be long. */
function* textOf({ turns, ...record }: BackRecord): Generator<string> {
  yield `${JSON.stringify(record).slice(0, -1)},"turns":[`;
  for (const [place, turn] of turns.entries()) yield (place > 0 ? "," : "") + JSON.stringify(turn);
  yield "]}";
}
