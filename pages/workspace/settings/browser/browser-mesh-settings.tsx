import { Card } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { DeviceRow } from "./device-row.tsx";
import { ExemptSites } from "./exempt-sites.tsx";
import { useAccountDevices } from "./use-account-devices.ts";
import "./browser-use.css";

/** The browsers on the account's other devices: for clients that have none for agents, such as a phone. */
export function BrowserMeshSettings() {
  const { t } = useTranslation();
  const devices = useAccountDevices().filter(({ capabilities }) =>
    capabilities?.includes("browser-use"),
  );
  return (
    <>
      <SettingsGroup title={t("browser.meshDevices")} note={t("browser.meshHandover")}>
        <Card>
          {devices.map((device) => (
            <DeviceRow
              key={device.deviceId}
              device={device}
              description={t(device.online ? "browser.meshOnline" : "browser.meshOffline")}
            />
          ))}
          {devices.length === 0 && (
            <SettingsRow title={t("browser.meshEmpty")} description={t("browser.meshSetup")} />
          )}
        </Card>
      </SettingsGroup>
      <ExemptSites />
    </>
  );
}
