import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { WayBack } from "@zundra/protocol/records/way-back";

type Origin = Pick<TurnRecord, "queueId" | "scheduleTaskId" | "workflowKind">;

/** Whether the user has just written it, and not earlier, or had it written. */
const isWritten = ({ queueId, scheduleTaskId, workflowKind }: Origin) =>
  !queueId && !scheduleTaskId && workflowKind !== "goal" && workflowKind !== "schedule";

/**
 * What is left of the way back when a chat gets another turn. It ends when the user writes on: not with the message
 * that takes the place of what went, but with the next.
 */
export function wayBackAfter({ wayBack, turns }: ChatRecord, next: Origin): WayBack | undefined {
  if (!wayBack || !isWritten(next)) return wayBack;
  const last = wayBack.undo.at(-1);
  if (!last) return undefined;
  const place = turns.findIndex(({ id }) => id === last.after) + 1;
  const isTaken = turns.slice(place).some(isWritten);
  return isTaken ? undefined : { undo: wayBack.undo, redo: [] };
}
