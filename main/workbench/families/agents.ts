import { Agents } from "../agents/agents.ts";
import type { Family } from "./family.ts";

export const agentFamily: Family<"agents"> = {
  make: {
    agents({ options, extensions, customizations, store, gate, tools, subscription, emit }) {
      const { makeAgents = (around) => new Agents(around) } = options;
      return makeAgents({
        options,
        extensions,
        customizations,
        store,
        gate,
        tools,
        subscription,
        emit,
      });
    },
  },
  join({ ending, agents, chats, store }) {
    chats.addCompanion({
      forget(chatId) {
        const chat = store.summary(chatId);
        if (chat) agents.runtimeFor(chat).forget?.(chatId);
      },
    });
    ending.add({ stop: () => agents.stop(), stopInference: () => agents.stopInference() });
  },
};
