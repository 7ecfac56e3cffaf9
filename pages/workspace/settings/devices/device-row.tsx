import type { ProjectRecord } from "@zundra/protocol/records/projects";
import {
  deviceFormFactor,
  type DeviceRow as Device,
  sanitiseTimestamp,
} from "../../facts/devices/device-rows.ts";
import { platformLabel } from "../../facts/devices/platforms.ts";
import { DeviceGlyph } from "../../kit/devices/device-glyph.tsx";
import { deviceKind } from "../../kit/devices/device-kind.ts";
import { currentBrowserName, relativeTime, versionLabel } from "../../kit/devices/device-text.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";

/** The first two projects whose files lie on the device, and how many more there are. */
function projectsOn(deviceId: string, projects: readonly ProjectRecord[]): string {
  const names = projects
    .filter(({ state, kind, storageMode }) => {
      const isLocal = storageMode ? storageMode === "local" : kind === "desktop";
      return !state && isLocal;
    })
    .filter(({ replicas = [] }) => replicas.some((copy) => copy.deviceId === deviceId))
    .map(({ name }) => name);
  const more = names.length > 2 ? ` +${names.length - 2}` : "";
  return names.slice(0, 2).join(", ") + more;
}

const joined = (...parts: readonly (string | undefined)[]) => parts.filter(Boolean).join(" · ");

function LastSeen({ device }: { device: Device }) {
  const { t } = useTranslation();
  const version = versionLabel(device.appVersion);
  if (device.online) return version ? <span className="device-note">{version}</span> : null;
  const time = sanitiseTimestamp(device.lastConfirmedOnlineAt);
  if (!time) return null;
  const exact = new Date(time).toLocaleString(document.documentElement.lang);
  return (
    <span className="device-note" data-tooltip={joined(exact, version)}>
      {t("devices.lastSeen", { time: relativeTime(time) })}
    </span>
  );
}

interface DeviceRowProps {
  device: Device;
  isCurrent: boolean;
  projects: readonly ProjectRecord[];
}

export function DeviceRow({ device, isCurrent, projects }: DeviceRowProps) {
  const { t } = useTranslation();
  const { deviceId, deviceName, platform, osVersion, hardware, hardwareModel } = device;
  const form = deviceFormFactor(device);
  const isBridge = deviceName === "Web Browser Bridge";
  const name = isBridge ? (isCurrent && currentBrowserName()) || t(`devices.${form}`) : deviceName;
  const label = hardwareModel || joined(platform && platformLabel(platform), t(`devices.${form}`));
  return (
    <SettingsRow
      icon={
        <span
          className="device-glyph"
          // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- drawn by us, and no file
          role="img"
          aria-label={label}
          data-tooltip={label}
          data-platform={platform}
        >
          <DeviceGlyph
            kind={deviceKind(platform, form, hardwareModel)}
            {...(name && { deviceName: name })}
          />
        </span>
      }
      title={
        <>
          <bdi>{name || t(isCurrent ? "devices.thisDevice" : "devices.generic")}</bdi>
          {isCurrent && <span className="device-this"> {t("devices.thisDevice")}</span>}
        </>
      }
      description={joined(osVersion, hardware, projectsOn(deviceId, projects))}
      control={<LastSeen device={device} />}
    />
  );
}
