import { join } from "node:path";
import { ZundraCustomizations } from "../extensions/customizations/customizations.ts";
import { Extensions, noCodexHomes } from "../extensions/extensions.ts";
import { Inventory } from "../extensions/inventory/inventory.ts";
import type { Family } from "./family.ts";

export const extensionFamily: Family<"extensions" | "inventory" | "customizations"> = {
  make: {
    extensions: (all) => {
      const { root, onProblem } = all.options;
      return new Extensions({
        root,
        codex: () => all.agents.codexHomes ?? noCodexHomes(root),
        signInToGoogle: () => all.googleWorkspace.connectGoogleWorkspace(),
        isAtWork: () => all.turns.isAnyBusy,
        onProblem,
        onChange: () => all.emit({ type: "extensions-updated" }),
      });
    },
    customizations: ({ options }) => new ZundraCustomizations(join(options.root, "customizations")),
    inventory: (all) =>
      new Inventory({
        root: all.options.root,
        extensions: all.extensions,
        customizations: all.customizations,
        codex: () => all.agents.codexHomes ?? noCodexHomes(all.options.root),
        googleWorkspace: () => ({
          isOffered: all.googleWorkspace.isOffered,
          isConnected: all.googleWorkspace.isGoogleWorkspaceConnected(),
        }),
        onNews: () => all.emit({ type: "extensions-updated" }),
      }),
  },
  join({ ending, extensions }) {
    ending.add({ stop: () => extensions.plugins.stop() });
  },
};
