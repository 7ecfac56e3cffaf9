import { type DeviceRow as Device, devicesByPresence } from "../../facts/devices/device-rows.ts";
import { Callout } from "../../kit/callout.tsx";
import { useLocalBridgeStatus } from "../../kit/devices/bridge-status.ts";
import { Card } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { splitCurrentDevice } from "./current-device.ts";
import { DeviceRow } from "./device-row.tsx";
import { useDevices } from "./use-devices.ts";
import "./devices-page.css";

/** What isn't the same here and on the others at the moment. */
function SyncProblems() {
  const { snapshot } = useWorkspace();
  return (snapshot.syncIssues ?? []).map((message) => (
    <Callout key={message} tone="warning">
      {message}
    </Callout>
  ));
}

/** All devices of the account, those that are online first. */
export function DevicesPage() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { rows, phase } = useDevices();
  const bridge = useLocalBridgeStatus(store);
  const { current, others } = splitCurrentDevice(rows, {
    bridge,
    pageId: store.api?.cloudDevices?.deviceId,
    platform: document.documentElement.dataset.platform,
    appVersion: snapshot.settings.appVersion,
  });
  const { online, offline } = devicesByPresence(others);
  const own = current ? [current] : [];
  const isHere = current?.online === true;
  const groups =
    phase === "ready"
      ? [
          {
            id: "online",
            title: "general.deviceOnline",
            shown: isHere ? [...own, ...online] : online,
          },
          {
            id: "offline",
            title: "general.deviceOffline",
            shown: isHere ? offline : [...own, ...offline],
          },
        ]
      : [{ id: "unknown", title: undefined, shown: [...own, ...online, ...offline] }];
  const isEmpty = groups.every(({ shown }) => shown.length === 0);
  const row = (device: Device) => (
    <DeviceRow
      key={device.deviceId}
      device={device}
      isCurrent={device === current}
      projects={snapshot.projects}
    />
  );
  return (
    <div id="zundra-devices" className="settings-page">
      <SyncProblems />
      {phase === "error" && (
        <p className="settings-note" role="alert">
          {t("devices.loadFailed")} {t("devices.stale")}
        </p>
      )}
      {groups
        .filter(({ shown }) => shown.length > 0)
        .map(({ id, title, shown }) => (
          <SettingsGroup
            key={id}
            id={`devices-${id}`}
            title={
              title && (
                <span className="device-presence">
                  <i className={`device-status-dot ${id}`} />
                  {t(title)}
                </span>
              )
            }
          >
            <Card>{shown.map(row)}</Card>
          </SettingsGroup>
        ))}
      {isEmpty && (
        <Card>
          {phase === "loading" ? (
            <SettingsRow title={t("tools.loading")} />
          ) : (
            <SettingsRow title={t("devices.empty")} description={t("devices.emptyDesc")} />
          )}
        </Card>
      )}
    </div>
  );
}
