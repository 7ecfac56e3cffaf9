import { scheduleRunTurn } from "@zundra/protocol/chat-list";
import type { ScheduleRun } from "@zundra/protocol/records/schedules";
import type { OpenChat } from "../store/snapshot.ts";

type Turns = OpenChat["turns"];

let last: { turns: Turns; byRun: ReadonlySet<string>; byId: ReadonlyMap<string, Turns[number]> };

/** Every row asks at each change of the page, so the turns are gone through only when they have changed. */
function indexOf(turns: Turns): typeof last {
  if (last?.turns !== turns) {
    last = {
      turns,
      byRun: new Set(turns.map((turn) => `${turn.scheduleTaskId}:${turn.scheduleRunId}`)),
      byId: new Map(turns.map((turn) => [turn.id, turn])),
    };
  }
  return last;
}

/** Whether the chat still has what a run has done. */
export function hasRunTurn(turns: Turns, taskId: string, run: ScheduleRun): boolean {
  const { byRun, byId } = indexOf(turns);
  if (byRun.has(`${taskId}:${run.id}`)) return true;
  const turn = byId.get(run.turnId ?? "");
  return turn !== undefined && scheduleRunTurn([turn], taskId, run) !== undefined;
}
