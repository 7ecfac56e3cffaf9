import type { Wire } from "../wire.ts";
import { badFiles } from "./bad-files.ts";
import { badLines } from "./bad-lines.ts";
import { badProcesses } from "./bad-processes.ts";
import { unluckyAt } from "./waiting.ts";

export interface Moment {
  wire: Wire;
  sessionId: string;
  home: string;
}

export type Play = (moment: Moment, value: unknown) => unknown;

const plays: Record<string, Play> = { ...badLines, ...badFiles, ...badProcesses };

/** Most strike in the middle of a turn, when the model has said something. */
const otherMoments: Record<string, string> = {
  slow: "initialize",
  silent: "initialize",
  lateUpdates: "answered",
  leavesChild: "end",
  lingers: "end",
};

const usualMoment = (luck: string) =>
  luck in plays ? (otherMoments[luck] ?? "PostInvocation") : undefined;

/**
 * Plays the bad luck of this moment: the name of a method, before its answer; the name of a hook's event,
 * before the hook; "answered", after the turn's answer; "end", when the input is closed.
 */
export async function playBadLuck(name: string, moment: Moment): Promise<void> {
  for (const luck of unluckyAt(name, usualMoment)) await plays[luck.name]!(moment, luck.value);
}
