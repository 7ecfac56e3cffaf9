import { expect, test } from "vitest";
import { newPlayer, nextPlayer } from "./player-steps.ts";
import type { PlayerEvent } from "./player-steps.ts";

const start: PlayerEvent = { type: "start", autoplay: true };
const [turn, load, settle, retry] = (["turn", "load", "settle", "retry"] as const).map((type) => ({
  type,
})) as [PlayerEvent, PlayerEvent, PlayerEvent, PlayerEvent];
const fail = (mayPass = false): PlayerEvent => ({ type: "fail", mayPass });
const seek = (needsReload: boolean): PlayerEvent => ({ type: "seek", seconds: 9, needsReload });

test.each([
  ["a film waits for a click", newPlayer(true, undefined), [], "offered", 0],
  ["a started film", newPlayer(true, undefined), [start, load, settle], "shown", 0],
  ["a film that was started before", newPlayer(true, true), [load, start], "uncovered", 0],
  ["a film that now begins by itself", newPlayer(true, false), [load, start], "loading", 0],
  ["a post waits for its turn", newPlayer(false, undefined), [load, start], "queued", 0],
  ["a post that has its turn", newPlayer(false, undefined), [turn, load, settle], "shown", 0],
  ["a moment of a film that plays", newPlayer(true, true), [load, settle, seek(false)], "shown", 0],
  ["a moment that needs another address", newPlayer(true, true), [load, seek(true)], "loading", 1],
  ["a failure that may pass", newPlayer(true, true), [fail(true)], "loading", 1],
  ["one that comes again", newPlayer(true, true), [fail(true), fail(true)], "failed", 1],
  ["another try of the user", newPlayer(false, undefined), [turn, fail(), retry], "queued", 1],
] as const)("%s", (_, player, events, step, reloads) => {
  expect(events.reduce(nextPlayer, player)).toMatchObject({ step, reloads });
});
