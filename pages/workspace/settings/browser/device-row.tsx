import { Icon } from "../../kit/icons/icon.tsx";
import { Badge } from "../../kit/page-pieces.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { AccountDevice } from "../../store/workspace-api.ts";

interface DeviceRowProps {
  device: AccountDevice;
  description?: string;
}

/** A device that has a browser for agents, and whether it can be reached. */
export function DeviceRow({ device, description }: DeviceRowProps) {
  const { t } = useTranslation();
  const { deviceName, online } = device;
  return (
    <SettingsRow
      icon={<Icon name="computer" />}
      title={<bdi>{deviceName || t("devices.computer")}</bdi>}
      description={description}
      control={
        <Badge tone={online ? "success" : ""}>
          {t(online ? "general.deviceOnline" : "general.deviceOffline")}
        </Badge>
      }
    />
  );
}
