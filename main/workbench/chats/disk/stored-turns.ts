import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import type { PausingWork } from "@zundra/system/steps";
import { classifySdkProgress, repairHistoricalSdkItems } from "../repairs/chat-history-repairs.ts";
import type { RecordedResults } from "../repairs/recorded-results.ts";

/**
 * Brings the turns of a chat that was read from disk into the form that the program works with. Tells
 * whether it added something that should be saved; the rest is done again at each reading.
 */
export function* normalizeTurns(
  root: string,
  chat: ChatRecord,
  recorded: RecordedResults,
): PausingWork<boolean> {
  chat.turns = mergeTurns(chat.turns);
  for (const turn of chat.turns) {
    if (["inProgress", "starting", "reconnecting"].includes(turn.status)) {
      turn.status = "interrupted";
      turn.endedWithProgram = true;
    }
    interruptItems(turn.items);
  }
  let isImproved = yield* repairHistoricalSdkItems(root, chat);
  yield;
  if (recorded.recoverZundraSearchResults(root, chat) > 0) isImproved = true;
  for (const turn of chat.turns) {
    yield;
    if (completeTurn(root, chat, turn, recorded)) isImproved = true;
  }
  return isImproved;
}

/** One turn for each id, at its first place and with the most items. */
export function mergeTurns(turns: readonly TurnRecord[]): TurnRecord[] {
  const merged = new Map<string, TurnRecord>();
  for (const turn of turns) {
    const known = merged.get(turn.id);
    if (!known || turn.items.length > known.items.length) merged.set(turn.id, turn);
  }
  return [...merged.values()];
}

function interruptItems(items: readonly TurnItem[]): void {
  for (const item of items) {
    if (item.status === "inProgress" || item.status === "starting") item.status = "interrupted";
    if (Array.isArray(item.items)) interruptItems(item.items);
  }
}

function completeTurn(
  root: string,
  chat: ChatRecord,
  turn: TurnRecord,
  recorded: RecordedResults,
): boolean {
  classifySdkProgress(turn);
  if (turn.transport !== "acp") return false;
  const described = replaceItems(turn.items, (item) =>
    recorded.describeRecordedZundraToolOutput(
      recorded.describeRecordedZundraSkillRead(item, root, chat.id),
      root,
      chat.id,
    ),
  );
  takeOutFailures(turn, recorded);
  return described;
}

/** Replaces items in place, helpers' own ones too, and tells whether any is another now. */
function replaceItems(items: TurnItem[], replace: (item: TurnItem) => TurnItem): boolean {
  let changed = false;
  for (const [index, item] of items.entries()) {
    const replaced = replace(item);
    if (replaced !== item) changed = true;
    items[index] = replaced;
    if (Array.isArray(replaced.items) && replaceItems(replaced.items, replace)) changed = true;
  }
  return changed;
}

/** A message that only reports the engine's failure becomes the turn's error. */
function takeOutFailures(turn: TurnRecord, recorded: RecordedResults): void {
  turn.items = turn.items.filter((item) => {
    const isMessage = item.type === "agentMessage";
    const error = isMessage ? recorded.zundraResponseError(item.text ?? "") : undefined;
    if (error === undefined) return true;
    turn.status = "failed";
    turn.error = error;
    return false;
  });
}
