import { normalizeAccessOrder } from "@zundra/protocol/agents";
import { DEFAULT_COMPUTER_BLOCKED_APPS } from "@zundra/protocol/computer-tools";
import { canonicalGeminiImageModelId, defaultImageModelId } from "@zundra/protocol/image-models";
import { defaultModelId, visibleChatModelIds } from "@zundra/protocol/models";
import { type Preferences, preferencesSchema } from "@zundra/protocol/records/preferences";
import { textStart } from "@zundra/protocol/values";
import { isLanguagePreference } from "@zundra/localization/languages";
import { normalizeShieldExemptHosts } from "./shield-hosts.ts";

/** What somebody wants changed. Nothing in it is trusted: a value that may not be is passed over. */
export type PreferencePatch = Readonly<Record<string, unknown>>;

export const BOOLEAN_PREFERENCES = [
  "dailyVignette",
  "chartRendering",
  "nativeHistorySync",
  "customKeyEnabled",
  "desktopNotifications",
  "desktopNotificationPreviews",
  "desktopNotificationCompleted",
  "desktopNotificationFailed",
  "desktopNotificationApproval",
  "desktopNotificationQuestion",
  "desktopNotificationSound",
  "automaticAppUpdateChecks",
  "browserShield",
  "browserShieldYoutubeStrict",
  "computerUseEnabled",
] as const satisfies readonly (keyof Preferences)[];

/** Preferences that take every value of their kind. */
const plainPreferences = [
  ...BOOLEAN_PREFERENCES,
  "appearance",
  "desktopNotificationScope",
  "browserPreferredTarget",
] as const satisfies readonly (keyof Preferences)[];

/** Not for the user to switch off. */
const alwaysOn = { googleSearch: true, urlContext: true, imageGeneration: true };

const maximumBlockedApps = 100;
const maximumAppNameLength = 120;

export function defaultPreferences(): Preferences {
  return {
    ...alwaysOn,
    chartRendering: false,
    nativeHistorySync: false,
    imageProvider: "prefer-codex",
    imageProviders: ["codex", "gemini"],
    geminiImageModel: defaultImageModelId,
    enabledModels: [...visibleChatModelIds],
    seenVisibleModels: [...visibleChatModelIds],
    defaultModel: defaultModelId,
    customKeyEnabled: true,
    geminiAccessOrder: normalizeAccessOrder([]),
    appearance: "system",
    language: "system",
    dailyVignette: true,
    desktopNotifications: true,
    desktopNotificationPreviews: true,
    desktopNotificationCompleted: true,
    desktopNotificationFailed: true,
    desktopNotificationApproval: true,
    desktopNotificationQuestion: true,
    desktopNotificationSound: false,
    desktopNotificationScope: "background",
    automaticAppUpdateChecks: true,
    browserShield: true,
    browserShieldYoutubeStrict: true,
    browserShieldExemptHosts: [],
    browserPreferredTarget: "builtin",
    computerUseEnabled: true,
    computerUseBlockedApps: [...DEFAULT_COMPUTER_BLOCKED_APPS],
  };
}

export function patchedPreferences(current: Preferences, patch: PreferencePatch): Preferences {
  const { language, geminiAccessOrder, browserShieldExemptHosts, computerUseBlockedApps } = patch;
  const geminiImageModel = canonicalGeminiImageModelId(patch.geminiImageModel);
  return {
    ...current,
    ...alwaysOn,
    ...plainValues(patch),
    ...imageProviders(patch),
    ...models(current, patch),
    ...(isLanguagePreference(language) && { language }),
    ...(geminiImageModel !== undefined && { geminiImageModel }),
    ...(Array.isArray(geminiAccessOrder) && {
      geminiAccessOrder: normalizeAccessOrder(textsOf(geminiAccessOrder)),
    }),
    ...(Array.isArray(browserShieldExemptHosts) && {
      browserShieldExemptHosts: normalizeShieldExemptHosts(browserShieldExemptHosts),
    }),
    ...(Array.isArray(computerUseBlockedApps) && {
      computerUseBlockedApps: appNames(computerUseBlockedApps),
    }),
  };
}

function plainValues(patch: PreferencePatch): Partial<Preferences> {
  const accepted = plainPreferences.filter(
    (key) => preferencesSchema.shape[key].safeParse(patch[key]).success,
  );
  return Object.fromEntries(accepted.map((key) => [key, patch[key]]));
}

/** The list and the single choice tell the same thing in two ways; the list counts. */
function imageProviders(
  patch: PreferencePatch,
): Partial<Pick<Preferences, "imageProvider" | "imageProviders">> {
  const { imageProvider, imageProviders } = preferencesSchema.shape;
  if (Array.isArray(patch.imageProviders)) {
    const chosen = unique(patch.imageProviders).flatMap((provider) => {
      const { data } = imageProviders.def.element.safeParse(provider);
      return data === undefined ? [] : [data];
    });
    const [first, second] = chosen;
    if (!first) return {};
    return { imageProviders: chosen, imageProvider: second ? `prefer-${first}` : first };
  }
  const { data: choice } = imageProvider.safeParse(patch.imageProvider);
  switch (choice) {
    case undefined:
      return {};
    case "prefer-codex":
      return { imageProvider: choice, imageProviders: ["codex", "gemini"] };
    case "prefer-gemini":
      return { imageProvider: choice, imageProviders: ["gemini", "codex"] };
    default:
      return { imageProvider: choice, imageProviders: [choice] };
  }
}

/** Some model is always enabled, and the default one is among them. */
function models(
  current: Preferences,
  patch: PreferencePatch,
): Pick<Preferences, "enabledModels" | "seenVisibleModels" | "defaultModel"> {
  let { enabledModels, seenVisibleModels, defaultModel } = current;
  if (Array.isArray(patch.enabledModels)) {
    const chosen = visibleModels(patch.enabledModels);
    if (chosen.length > 0) enabledModels = chosen;
    seenVisibleModels = [...visibleChatModelIds];
  }
  const [wanted] = visibleModels([patch.defaultModel]);
  if (wanted) {
    defaultModel = wanted;
    enabledModels = unique([...enabledModels, wanted]);
  }
  if (!enabledModels.includes(defaultModel)) {
    const [first = defaultModelId] = enabledModels;
    defaultModel = enabledModels.includes(defaultModelId) ? defaultModelId : first;
  }
  return { enabledModels, seenVisibleModels, defaultModel };
}

/** Those of the entries that are models which users can choose, each once. */
export function visibleModels(entries: readonly unknown[]): string[] {
  return unique(textsOf(entries)).filter((id) => visibleChatModelIds.includes(id));
}

function appNames(entries: readonly unknown[]): string[] {
  const names = textsOf(entries).map((name) => textStart(name, maximumAppNameLength));
  return unique(names.filter(Boolean)).slice(0, maximumBlockedApps);
}

const textsOf = (entries: readonly unknown[]): string[] =>
  entries.flatMap((entry) => (typeof entry === "string" ? [entry.trim()] : []));

export const unique = <Item>(items: readonly Item[]): Item[] => [...new Set(items)];
