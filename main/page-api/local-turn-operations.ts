import type { DesktopLocalTurns } from "../bridge/turns/local-turns.ts";
import type { Handlers } from "./handlers.ts";

/** What this computer knows of the cloud's chats that it works on. `turnsOf` gives nothing where it may not. */
export const localTurnOperations = (
  turnsOf: (uid: string) => DesktopLocalTurns | undefined,
): Handlers<"zundra:local-turn" | "zundra:local-chat-state"> => ({
  "zundra:local-turn": async (_page, uid, chatId, turnId) =>
    (await turnsOf(uid)?.snapshot(chatId, turnId)) ?? null,
  "zundra:local-chat-state": async (_page, uid, chatId) =>
    (await turnsOf(uid)?.localState(chatId)) ?? null,
});
