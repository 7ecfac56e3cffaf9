import type { Preferences } from "@zundra/protocol/records/preferences";
import { UserError } from "@zundra/protocol/user-error";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { Card, Switch } from "../../kit/page-pieces.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { ExemptSites } from "./exempt-sites.tsx";
import { useBrowserData } from "./use-browser-data.ts";
import "./browser-use.css";

/** What the built-in browser keeps away from the user, and what it forgets. */
export function BrowserPrivacyTab() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { dialog } = useMenuHost();
  const { sites, reload } = useBrowserData();
  const { preferences } = snapshot.settings;
  const { browserShield = true, browserShieldYoutubeStrict = true }: Partial<Preferences> =
    preferences;
  // The store takes back what can't be saved, and tells why.
  const change = (patch: Partial<Preferences>) =>
    void store.settings.updatePreferences(patch).catch(() => undefined);

  const askClearAll = () =>
    dialog({
      danger: true,
      title: t("browser.clearAll"),
      message: t("browser.clearAllConfirm"),
      confirm: t("browser.confirmClear"),
      submit: async () => {
        await store.api?.browser?.clearSite?.().catch(() => {
          throw new UserError("browser.settingsFailed");
        });
        void reload();
      },
    });
  return (
    <>
      <Card>
        <SettingsRow
          title={t("browser.adProtection")}
          control={
            <Switch
              label={t("browser.adProtection")}
              checked={browserShield}
              onChange={(isOn) => change({ browserShield: isOn })}
            />
          }
        />
        <SettingsRow
          title={t("browser.youtubeMode")}
          control={
            <Switch
              label={t("browser.youtubeMode")}
              checked={browserShieldYoutubeStrict}
              onChange={(isOn) => change({ browserShieldYoutubeStrict: isOn })}
            />
          }
        />
      </Card>
      <ExemptSites />
      {sites.length > 0 && (
        <div>
          <button type="button" className="button danger-text" onClick={askClearAll}>
            {t("browser.clearAll")}
          </button>
        </div>
      )}
    </>
  );
}
