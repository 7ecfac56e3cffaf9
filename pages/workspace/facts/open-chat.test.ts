import { expect, it } from "vitest";
import { chatViewState } from "./open-chat.ts";

it.each([
  ["a new chat", { chat: null }, { hasTurns: false, loading: false, welcome: true }],
  [
    "a chat without turns",
    { selected: "a", chat: { turns: [] } },
    { hasTurns: false, loading: false, welcome: true },
  ],
  [
    "a chat that loads",
    { selected: "a", chat: { turnCount: 3 }, chatLoading: true },
    { hasTurns: true, loading: true, welcome: false },
  ],
  [
    "a chat that could not be loaded",
    { selected: "a", chat: { turnCount: 0 }, chatLoadFailed: true },
    { hasTurns: false, loading: false, welcome: false },
  ],
])("%s", (_name, snapshot, expected) => {
  expect(chatViewState(snapshot)).toEqual(expected);
});
