import type { Preferences } from "@zundra/protocol/records/preferences";
import { IconButton } from "../../kit/icon-button.tsx";
import { Card } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { parseSiteAddress } from "./browser-sites.ts";
import { SiteForm } from "./site-form.tsx";

/** Sites that are left alone. */
export function ExemptSites({ note }: { note?: string }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { browserShieldExemptHosts: hosts = [] }: Partial<Preferences> =
    snapshot.settings.preferences;
  // The store takes back what can't be saved, and tells why.
  const change = (browserShieldExemptHosts: string[]) =>
    void store.settings.updatePreferences({ browserShieldExemptHosts }).catch(() => undefined);
  const add = (text: string) => {
    const host = parseSiteAddress(text)?.hostname;
    if (host && !hosts.includes(host)) change([...hosts, host]);
    return host !== undefined;
  };
  return (
    <SettingsGroup title={t("browser.exemptSites")} note={note}>
      <SiteForm
        label={t("browser.exemptSites")}
        placeholder="example.com"
        button={t("browser.addSite")}
        onSubmit={add}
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
                  onClick={() => change(hosts.filter((own) => own !== host))}
                />
              }
            />
          ))}
        </Card>
      )}
    </SettingsGroup>
  );
}
