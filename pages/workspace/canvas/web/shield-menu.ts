import type { Translate } from "@zundra/localization/strings";
import type { BrowserTabState } from "@zundra/protocol/records/browser";
import type { MenuRow } from "../../kit/menus/menu-items.ts";
import type { WorkspaceController } from "../../store/workspace-controller.ts";
import { type ShieldFacts, shieldFacts, withoutHost } from "./shield-facts.ts";

interface ShieldMenuOptions {
  store: Pick<WorkspaceController, "getSnapshot" | "settings" | "browser">;
  t: Translate;
  tab: Pick<BrowserTabState, "id" | "url" | "shield">;
}

export function shieldTooltip({ isOn, isExempt, host, blocked }: ShieldFacts, t: Translate) {
  if (!isOn) return t("browser.shield.tooltipOff");
  if (isExempt) return t("browser.shield.tooltipSiteOff", { host });
  return blocked > 0
    ? t("browser.shield.tooltipBlocked", { count: blocked })
    : t("browser.shield.tooltipActive");
}

function statusKey({ isOn, isExempt, isYouTube, isStrict }: ShieldFacts) {
  if (!isOn) return "browser.shield.statusOff";
  if (isExempt) return "browser.shield.statusSiteOff";
  if (!isYouTube) return "browser.shield.statusActive";
  return isStrict ? "browser.shield.statusYoutubeStrict" : "browser.shield.statusYoutubeSafe";
}

/** What the content blocker does on a page, and how to let the page through. */
export function shieldMenu({ store, t, tab }: ShieldMenuOptions): MenuRow[] {
  const { preferences } = store.getSnapshot().settings;
  const facts = shieldFacts(tab, preferences);
  const { host, isOn, isExempt, isActive, isStrict, isYouTube, blocked } = facts;
  const change = async (patch: Parameters<typeof store.settings.updatePreferences>[0]) => {
    try {
      await store.settings.updatePreferences(patch);
    } catch {
      // The store has told why, and taken the change back.
      return;
    }
    store.browser.command(tab.id, "reload");
  };
  const others = withoutHost(facts, preferences.browserShieldExemptHosts ?? []);
  const protects = isOn && !isExempt;
  const site: MenuRow = {
    id: "browser-shield:site",
    label: t("browser.shield.protectSite", { host }),
    checked: protects,
    action: () =>
      change({
        browserShieldExemptHosts: protects ? [...others, host] : others,
        ...(!isOn && { browserShield: true }),
      }),
  };
  const strict: MenuRow = {
    id: "browser-shield:youtube-strict",
    label: t("browser.shield.youtubeStrict"),
    description: t("browser.shield.youtubeStrictHint"),
    stackedDescription: true,
    checked: isStrict,
    disabled: !protects,
    action: () => change({ browserShieldYoutubeStrict: !isStrict }),
  };
  return [
    {
      info: true,
      icon: isActive ? "shieldCheck" : "shield",
      label: host || t("browser.shield"),
      description: t(statusKey(facts)),
      badge: blocked > 0 ? String(blocked) : undefined,
    },
    { separator: true },
    ...(host ? [site, { separator: true } as const] : []),
    {
      id: "browser-shield:global",
      label: t("browser.shield.globalToggle"),
      checked: isOn,
      action: () => change({ browserShield: !isOn }),
    },
    ...(isYouTube ? [{ separator: true } as const, strict] : []),
  ];
}
