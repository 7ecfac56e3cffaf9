import { settings } from "@zundra/protocol/settings";
import { Icon } from "../../kit/icons/icon.tsx";
import { Badge, Card } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { DeviceRow } from "../browser/device-row.tsx";
import { useAccountDevices } from "../browser/use-account-devices.ts";
import { TrustPoints } from "./trust-points.tsx";
import "./computer-use.css";

const handhelds: readonly unknown[] = [undefined, "web", "ios", "android", "ipados"];

/** In an ordinary browser there are no applications that agents could use. */
export function ComputerUseWebInfo() {
  const { t } = useTranslation();
  const computers = useAccountDevices().filter(({ platform }) => !handhelds.includes(platform));
  const { downloadPage } = settings.web;
  return (
    <>
      <Card>
        <SettingsRow
          icon={<Icon name="window" />}
          title={
            <>
              {t("computer.webTitle")} <Badge>{t("computer.desktopAppOnly")}</Badge>
            </>
          }
          description={t("computer.webDesc")}
          control={
            downloadPage && (
              <a
                className="button primary"
                href={downloadPage}
                target="_blank"
                rel="noopener noreferrer"
              >
                <Icon name="download" />
                {t("computer.getDesktopApp")}
              </a>
            )
          }
        />
      </Card>
      <TrustPoints />
      {computers.length > 0 && (
        <SettingsGroup title={t("browser.bridgeDesktopTitle")}>
          <Card>
            {computers.map((device) => (
              <DeviceRow key={device.deviceId} device={device} />
            ))}
          </Card>
        </SettingsGroup>
      )}
    </>
  );
}
