import { isNativeAgent } from "../contracts/chat-routing.ts";
import type { AgentRoom } from "../turns/turn-neighbours.ts";
import type { Agents } from "./agents.ts";

/**
 * The agents of a chat that belongs to the cloud: `own` ones where the cloud has the model, and those that the user
 * has signed in to on this computer. Whoever lends them ends them.
 */
export function deviceAgents(own: Agents, lent: AgentRoom): AgentRoom {
  return {
    runtimeFor: (choice) => (isNativeAgent(choice) ? lent : own).runtimeFor(choice),
    models: lent.models,
    forgetLoaded(chatId) {
      own.forgetLoaded(chatId);
      if (chatId !== undefined) lent.forgetLoaded(chatId);
    },
    async forget(gone) {
      const areGone = [await own.forget(gone), await lent.forget?.(gone)];
      return !areGone.includes(false);
    },
    codexHomes: own.codexHomes,
    whileUpdated: own.whileUpdated,
    stopInference: () => own.stopInference(),
    stop: () => own.stop(),
  };
}
