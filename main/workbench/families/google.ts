import { GoogleWorkspaceConnection } from "../google/workspace-connection.ts";
import type { Family } from "./family.ts";

export const googleFamily: Family<"googleWorkspace"> = {
  make: {
    googleWorkspace: ({ options, emit }) =>
      new GoogleWorkspaceConnection(options.googleWorkspace, {
        root: options.root,
        onChange() {
          emit({ type: "account-updated" });
          emit({ type: "extensions-updated" });
        },
      }),
  },
  join({ ending, googleWorkspace }) {
    ending.add({ stop: () => googleWorkspace.stop() });
  },
};
