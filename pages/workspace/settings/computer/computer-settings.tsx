import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { Badge, Card, Switch } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { BlockedApps } from "./blocked-apps.tsx";
import type { ComputerApi } from "./computer-apps.ts";
import { TrustPoints } from "./trust-points.tsx";
import {
  type ComputerSettingsView,
  type Permission,
  useComputerSettings,
} from "./use-computer-settings.ts";
import "./computer-use.css";

export function ComputerUsePage() {
  const api = useWorkspace().store.api?.computer;
  return api ? <ComputerUseSettings api={api} /> : null;
}

/** Whether agents may use other applications, and which they never may. */
function ComputerUseSettings({ api }: { api: ComputerApi }) {
  const { t } = useTranslation();
  const settings = useComputerSettings(api);
  const { isEnabled, error } = settings;
  return (
    <>
      <Card>
        <SettingsRow
          icon={<Icon name="window" />}
          title={t("computer.enableLabel")}
          description={t("computer.enableDesc")}
          control={
            <Switch
              label={t("computer.enableLabel")}
              checked={isEnabled}
              onChange={settings.enable}
            />
          }
        />
      </Card>
      <TrustPoints />
      <div className={isEnabled ? "computer-use" : "computer-use is-disabled"}>
        <Permissions settings={settings} />
        <BlockedApps settings={settings} />
      </div>
      {error && (
        <p className="settings-error" role="alert">
          {error}
        </p>
      )}
    </>
  );
}

const permissions: readonly { kind: Permission; icon: IconName; title: string; text: string }[] = [
  {
    kind: "accessibility",
    icon: "hand",
    title: "computer.accessibilityTitle",
    text: "computer.accessibilityDesc",
  },
  {
    kind: "screenRecording",
    icon: "eye",
    title: "computer.screenRecordingTitle",
    text: "computer.screenRecordingDesc",
  },
];

/** What the system itself asks for, where it does. */
function Permissions({ settings }: { settings: ComputerSettingsView }) {
  const { t } = useTranslation();
  const { status, isReading, asked, readStatus, request } = settings;
  const known = permissions.filter(({ kind }) => status?.[kind] !== "not-applicable");
  if (known.length === 0) return null;
  return (
    <SettingsGroup
      title={t("computer.permissionsTitle")}
      action={
        <IconButton
          icon="refresh"
          label={t("common.refresh")}
          disabled={isReading || asked !== undefined}
          onClick={() => void readStatus()}
        />
      }
    >
      <Card>
        {known.map(({ kind, icon, title, text }) => (
          <SettingsRow
            key={kind}
            name={t(title)}
            icon={<Icon name={icon} />}
            title={t(title)}
            description={t(text)}
            control={
              status?.[kind] === "granted" ? (
                <Badge tone="success">{t("computer.permissionGranted")}</Badge>
              ) : (
                <button
                  type="button"
                  className="button primary"
                  disabled={asked !== undefined}
                  onClick={() => void request(kind)}
                >
                  {t("computer.grantAccess")}
                </button>
              )
            }
          />
        ))}
      </Card>
    </SettingsGroup>
  );
}
