import { GoogleWorkspaceConnection } from "../google/workspace-connection.ts";
import { Subscription } from "../subscription/subscription.ts";
import type { Family } from "./family.ts";

export const googleFamily: Family<"googleWorkspace" | "subscription"> = {
  make: {
    googleWorkspace: ({ options, emit }) =>
      new GoogleWorkspaceConnection(options.googleWorkspace, {
        root: options.root,
        onChange() {
          emit({ type: "account-updated" });
          emit({ type: "extensions-updated" });
        },
      }),
    subscription({ options }) {
      const { googleAccount: account, ownEngine: engine, engines, paying } = options;
      if (!account || !engine?.isSupported) return undefined;
      return new Subscription({
        account,
        engine,
        engineEnv: engines.engineEnv,
        bridge: engines.toolBridge,
        isPreferred: () => paying.isSubscriptionPreferred?.() ?? true,
      });
    },
  },
  join({ ending, googleWorkspace, subscription }) {
    ending.add({
      stop: async () => {
        await googleWorkspace.stop();
        await subscription?.client.stop();
      },
      stopSubscription: async () => subscription?.client.abortAll(),
    });
  },
};
