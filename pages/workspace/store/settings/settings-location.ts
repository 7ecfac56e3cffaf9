export interface SettingsLocation {
  tab: string;
  section: string | null;
}

/** Sections with a place of their own, whatever tab a link names. */
const ownSections = new Map([
  ["zundra-account", "account"],
  ["google-billing", "account"],
  ["custom-api-key", "account"],
  ["zundra-credits", "account"],
  ["zundra-plans", "account"],
  ["zundra-storage", "account"],
  ["general-access", "account"],
  ["zundra-devices", "devices"],
  ["general-history", "general"],
]);

/** The same, but for links to a tab that is no more. */
const movedSections = new Map([
  ["general-notifications", "notifications"],
  ["general-about", "about"],
  ["agentAccounts", "integrations"],
]);

const tabs = new Map([
  ["appearance", "general"],
  ["billing", "account"],
  ["agents", "integrations"],
  ["computer-use", "computer"],
  ["connected-apps", "mates"],
  ["connections", "mates"],
]);

/** Where a link into the settings lands; links of older versions keep working. */
export function settingsLocation(tab: string, section: string | null = null): SettingsLocation {
  const ownTab = section && ownSections.get(section);
  if (ownTab) return { tab: ownTab, section };
  const isStorage = section === "cloud-storage" || section === "cloud-files";
  if (isStorage || (tab === "data" && section))
    return { tab: "account", section: "zundra-storage" };
  const newTab = section && movedSections.get(section);
  if (newTab) return { tab: newTab, section };
  if (tab === "appearance") return { tab: "general", section: section || "general-appearance" };
  if (tab === "tools" || tab === "extensions") return { tab: "capabilities", section };
  return { tab: tabs.get(tab) ?? tab, section };
}

/** Views of a page that has several, and their page. */
const pagesOfViews = new Map([
  ...["extensions", "capabilities", "skills", "mcp", "plugins"].map(
    (view) => [view, "tools"] as const,
  ),
  ["browser-privacy", "browser"],
  ["browser-extension", "browser"],
]);

/** The entry of the settings' navigation under which a page stands. */
export function settingsTabFor(alias: string): string {
  return pagesOfViews.get(alias) ?? tabs.get(alias) ?? alias;
}
