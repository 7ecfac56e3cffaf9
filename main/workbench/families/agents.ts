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
  join({ ending, agents, chats }) {
    chats.addCompanion({ erase: async (gone) => agents.forget?.(gone) });
    ending.add({ stop: () => agents.stop(), stopInference: () => agents.stopInference() });
  },
};
