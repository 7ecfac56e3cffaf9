import type { AskedChannel } from "@zundra/protocol/page-api/types";

/** What this system or build has. Whoever adds a capability that some systems lack enters it here. */
export interface SystemCapabilities {
  /** Our own engine, which alone obeys permission rules, customizations and orders to its helpers. */
  engine: boolean;
  /** It can work on the user's own account with Google. */
  googleAccount: boolean;
  /** A cloud service of our own. */
  cloud: boolean;
  /** Windows that can hold pages of the web. */
  webPages: boolean;
  /** An extension that lets agents into the user's own browser. It comes in through the cloud service. */
  browserExtension: boolean;
  /** A helper that reaches into windows of other applications. */
  computerUse: boolean;
  /** The helper that opens and closes the agents' own desktop apps. */
  appControls: boolean;
  /** Agents can be replaced while nobody works with them: on Windows nothing tells who does. */
  agentUpdates: boolean;
  /** What replaces an installed program by a newer version. */
  programUpdates: boolean;
}

const channelsThatNeed: Readonly<Record<keyof SystemCapabilities, readonly AskedChannel[]>> = {
  engine: [
    "local-settings:read",
    "local-settings:save",
    "customizations:list",
    "customizations:save",
    "customizations:remove",
    "agent-tasks:background",
    "agent-tasks:action",
    "agent-tasks:refresh",
  ],
  googleAccount: [
    "google-account:relay-credential",
    "google-account:linked-text",
    "google-account:prewarm",
    "google-account:connect",
    "google-account:refresh",
    "google-account:usage",
    "google-account:cancel",
    "google-account:disconnect",
  ],
  cloud: [
    "daily-vignette:get",
    "extensions:sync-cloud",
    "chats:share-options",
    "chats:share-publish",
    "zundra:device-history",
    "zundra:import-device-chat",
    "zundra:bridge-choose",
    "zundra:bridge-create-folder",
    "zundra:bridge-resolve",
    "zundra:bridge-bind",
    "zundra:bridge-revoke-contexts",
    "zundra:bridge-status",
    "zundra:bridge-consent",
    "zundra:bridge-set-consent",
    "zundra:bridge-reclaim",
    "zundra:bridge-reconnect",
    "zundra:bridge-preflight",
    "zundra:bridge-enable-cloud",
    "zundra:bridge-disable-cloud",
    "zundra:bridge-keep-files-local",
    "zundra:bridge-review",
    "zundra:bridge-pull",
    "zundra:bridge-link-git",
    "zundra:bridge-checkout",
  ],
  webPages: [
    "browser:open",
    "browser:open-made",
    "browser:layout",
    "browser:command",
    "browser:snapshot",
    "browser:close",
    "browser:sites",
    "browser:accounts",
    "browser:sign-out-account",
    "browser:clear-site",
    "browser:handover-reveal",
    "browser:handover-answer",
  ],
  browserExtension: ["browser:save-extension"],
  computerUse: [
    "computer:status",
    "computer:request-permission",
    "computer:open-settings",
    "computer:windows",
    "computer:list-apps",
    "computer:pick-app",
    "computer:handover-answer",
  ],
  appControls: ["agent-apps:list", "agent-apps:plan", "agent-apps:execute"],
  agentUpdates: [
    "agent-updates:list",
    "agent-updates:check",
    "agent-updates:plan",
    "agent-updates:execute",
    "agent-updates:status",
    "agent-updates:cancel",
  ],
  programUpdates: ["app-updates:check", "app-updates:install"],
};

/**
 * Channels that have an answer, but nothing behind it on this system. Pages don't find them, so that nobody
 * is offered what nothing obeys.
 */
export function absentChannels(has: SystemCapabilities): AskedChannel[] {
  const capabilities = Object.keys(channelsThatNeed) as (keyof SystemCapabilities)[];
  return capabilities.flatMap((name) => (has[name] ? [] : channelsThatNeed[name]));
}
