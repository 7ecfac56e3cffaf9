import type { LinkedSubscription } from "../bridge/subscription/linked-subscription.ts";
import type { DesktopLocalTurns } from "../bridge/turns/local-turns.ts";
import type { Handlers } from "./handlers.ts";

export interface LocalTurnOperationsOptions {
  /** Nothing where the user hasn't agreed to turns from elsewhere. */
  turnsOf: (uid: string) => DesktopLocalTurns | undefined;
  /** The Google AI plan that is connected here, if there is one. */
  subscriptionOf: (uid: string) => LinkedSubscription | undefined;
}

/** What this computer knows of the cloud's chats that it works on, and answers for others. */
export const localTurnOperations = ({
  turnsOf,
  subscriptionOf,
}: LocalTurnOperationsOptions): Handlers<
  "zundra:local-turn" | "zundra:local-chat-state" | "google-account:linked-text"
> => ({
  "zundra:local-turn": async (_page, uid, chatId, turnId) =>
    (await turnsOf(uid)?.snapshot(chatId, turnId)) ?? null,
  "zundra:local-chat-state": async (_page, uid, chatId) =>
    (await turnsOf(uid)?.localState(chatId)) ?? null,
  async "google-account:linked-text"(_page, uid, request, email) {
    const subscription = subscriptionOf(uid);
    if (!subscription) throw new Error("Connect the selected Google account on this device.");
    return subscription.text(request, email);
  },
});
