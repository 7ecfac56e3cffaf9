import { Extensions, noCodexHomes } from "../extensions/extensions.ts";
import type { Family } from "./family.ts";

export const extensionFamily: Family<"extensions"> = {
  make: {
    extensions: (all) => {
      const { root, onProblem } = all.options;
      return new Extensions({
        root,
        codex: () => all.agents.codexHomes ?? noCodexHomes(root),
        isAtWork: () => all.turns.isAnyBusy,
        onProblem,
      });
    },
  },
};
