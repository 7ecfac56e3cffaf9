import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";

const minute = (value: number) => new Date(Date.UTC(2026, 0, 1, 10, value)).toISOString();

/** A turn that is over; `items` come between the question and its answer. */
export function finishedTurn(
  number: number,
  { items = [], ...fields }: Partial<TurnRecord> = {},
): TurnRecord {
  const answer = `Answer ${number}. `.repeat(40);
  return {
    id: `turn-${number}`,
    status: "completed",
    startedAt: minute(number),
    completedAt: minute(number + 1),
    items: [
      { id: `question-${number}`, type: "userMessage", displayText: `Question ${number}` },
      ...items,
      { id: `answer-${number}`, type: "agentMessage", status: "completed", text: answer },
    ],
    ...fields,
  };
}

export const finishedTurns = (count: number): TurnRecord[] =>
  Array.from({ length: count }, (_none, index) => finishedTurn(index + 1));

export const changedFile = (path: string): TurnItem => ({
  id: `change-${path.replaceAll("/", "-")}`,
  type: "fileChange",
  status: "completed",
  changes: [{ path, kind: "update", diff: "@@ -1 +1 @@\n-old\n+new" }],
});

export const ranCommand: TurnItem = {
  id: "command",
  type: "commandExecution",
  status: "completed",
  command: "ls",
  aggregatedOutput: "notes.txt",
  exitCode: 0,
};
