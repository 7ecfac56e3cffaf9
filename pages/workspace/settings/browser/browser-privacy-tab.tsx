import type { Preferences } from "@zundra/protocol/records/preferences";
import { IconButton } from "../../kit/icon-button.tsx";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { Card, Switch } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { parseSiteAddress } from "./browser-sites.ts";
import { SiteForm } from "./site-form.tsx";
import { useBrowserData } from "./use-browser-data.ts";
import "./browser-use.css";

/** What the built-in browser keeps away from the user, and what it forgets. */
export function BrowserPrivacyTab() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { dialog } = useMenuHost();
  const { sites, reload } = useBrowserData();
  const { preferences } = snapshot.settings;
  const {
    browserShield = true,
    browserShieldYoutubeStrict = true,
    browserShieldExemptHosts: hosts = [],
  }: Partial<Preferences> = preferences;
  // The store takes back what can't be saved, and tells why.
  const change = (patch: Partial<Preferences>) =>
    void store.settings.updatePreferences(patch).catch(() => undefined);

  const addHost = (text: string) => {
    const host = parseSiteAddress(text)?.hostname;
    if (host && !hosts.includes(host)) change({ browserShieldExemptHosts: [...hosts, host] });
    return host !== undefined;
  };
  const askClearAll = () =>
    dialog({
      danger: true,
      title: t("browser.clearAll"),
      message: t("browser.clearAllConfirm"),
      confirm: t("browser.confirmClear"),
      submit: async () => {
        await store.api?.browser?.clearSite?.().catch(() => {
          throw Object.assign(new Error(t("browser.settingsFailed")), { userFacing: true });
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
      <SettingsGroup title={t("browser.exemptSites")}>
        <SiteForm
          label={t("browser.exemptSites")}
          placeholder="example.com"
          button={t("browser.addSite")}
          onSubmit={addHost}
        />
        {hosts.length > 0 && (
          <Card>
            {hosts.map((host) => (
              <SettingsRow
                key={host}
                title={<bdi dir="ltr">{host}</bdi>}
                control={
                  <IconButton
                    icon="x"
                    label={t("browser.removeException", { host })}
                    onClick={() =>
                      change({ browserShieldExemptHosts: hosts.filter((own) => own !== host) })
                    }
                  />
                }
              />
            ))}
          </Card>
        )}
      </SettingsGroup>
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
