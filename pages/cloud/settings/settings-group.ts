import type { Preferences } from "@zundra/protocol/records/preferences";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import type { WorkspaceConfiguration } from "./workspace-configuration.ts";

/** They are about this device, and the account has no part in them. */
const ofThisDevice: ReadonlySet<string> = new Set([
  "language",
  "browserShield",
  "browserShieldYoutubeStrict",
  "browserShieldExemptHosts",
  "browserPreferredTarget",
  "computerUseEnabled",
  "computerUseBlockedApps",
]);

type KeyAnswer = { saved: true } | { saved: false; reason: string };

const preferencesOf = ({ settings }: WorkspaceConfiguration) =>
  settings.preferences as unknown as Preferences;

const withPreferences = (
  { settings, ...rest }: WorkspaceConfiguration,
  patch: object,
): WorkspaceConfiguration => ({
  ...rest,
  settings: { ...settings, preferences: { ...settings.preferences, ...patch } },
});

/** Settings go with the account, but for those of this device. */
export function settingsGroups(
  context: FacadeContext,
): Pick<WorkspaceApi, "settings" | "agents" | "key"> {
  const { host, configuration, request } = context;
  let before: Promise<unknown> = Promise.resolve();

  const keyChanged = async (hasKey: boolean) => {
    configuration.invalidate();
    await configuration.change((kept) => ({ ...kept, key: { hasKey } }));
    // The account has taken it, whether or not the newest can be read now.
    await configuration.read(true).catch(() => undefined);
  };

  const update = async (patch: Partial<Preferences>): Promise<Preferences> => {
    const entries = Object.entries(patch);
    const own = Object.fromEntries(entries.filter(([name]) => ofThisDevice.has(name)));
    const shared = Object.fromEntries(entries.filter(([name]) => !ofThisDevice.has(name)));
    // Whoever turns something off on this device must know whether it is off.
    if (Object.keys(own).length > 0) await host.settings?.update?.(own);
    const undo: Record<string, unknown> = {};
    await configuration.change((kept) => {
      const { preferences } = kept.settings;
      for (const name of Object.keys(shared)) undo[name] = preferences[name];
      return withPreferences(kept, patch);
    });
    if (Object.keys(shared).length === 0) return preferencesOf(await configuration.read());
    try {
      await request("/v1/workspace/settings", "PATCH", shared);
    } catch (error) {
      await configuration.change((kept) => withPreferences(kept, undo));
      // Only the answer may have been lost.
      if (context.signedIn()?.client.isOnline) configuration.refresh("now");
      throw error;
    }
    // This device keeps what the account took, and nothing that was cut off on the way there.
    host.settings?.update?.(shared).catch(() => undefined);
    return preferencesOf(await configuration.read(true));
  };

  return {
    settings: {
      read: async (options) => (await configuration.read(options?.refreshModels)).settings as never,
      /** One after the other; a failed one holds up no other. */
      update: (patch = {}) => {
        const updated = before.then(() => update(patch));
        before = updated.catch(() => undefined);
        return updated;
      },
    },
    agents: {
      ...host.agents,
      status: async () => ((await configuration.read(true)).settings.agents ?? []) as never,
    },
    key: {
      status: async () => {
        const { hasKey } = (await configuration.read()).key;
        return { hasKey, keyUnreadable: false, keyLoading: false };
      },
      async set(key = "") {
        const answer = (await request("/v1/workspace/key", "PUT", { key })) as KeyAnswer;
        if (answer.saved) await keyChanged(true);
        return answer;
      },
      async clear() {
        await request("/v1/workspace/key", "DELETE");
        await keyChanged(false);
        return true;
      },
    },
  };
}
