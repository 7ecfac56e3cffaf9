import { useRef, useState } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { Card } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { ComputerAppIcon } from "./app-icon.tsx";
import { AppPicker } from "./app-picker.tsx";
import { folded, iconsByName, isUsualList } from "./computer-apps.ts";
import type { ComputerSettingsView } from "./use-computer-settings.ts";

/** Applications that agents neither see nor use. */
export function BlockedApps({ settings }: { settings: ComputerSettingsView }) {
  const { t } = useTranslation();
  const { apps, blocked, reset, unblock } = settings;
  const icons = iconsByName(apps);
  return (
    <SettingsGroup
      title={t("computer.blockedAppsTitle")}
      action={
        isUsualList(blocked) ? null : (
          <button type="button" className="button quiet" onClick={reset}>
            {t("computer.resetBlockedApps")}
          </button>
        )
      }
    >
      <Card>
        <SettingsRow
          icon={<Icon name="shield" />}
          title={t("computer.builtInProtectedTitle")}
          description={t("computer.builtInProtectedDesc")}
        >
          <ul className="app-pills">
            {blocked.map((name) => (
              <li key={name} className="app-pill">
                <ComputerAppIcon name={name} icon={icons.get(folded(name))} />
                <bdi>{name}</bdi>
                <IconButton
                  icon="x"
                  label={t("computer.removeBlockedApp", { app: name })}
                  onClick={() => unblock(name)}
                />
              </li>
            ))}
            <li>
              <AddApp settings={settings} />
            </li>
          </ul>
        </SettingsRow>
      </Card>
    </SettingsGroup>
  );
}

function AddApp({ settings }: { settings: ComputerSettingsView }) {
  const { t } = useTranslation();
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="app-pill add"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => {
          setOpen(!isOpen);
          if (!isOpen) void settings.readApps();
        }}
      >
        <Icon name="plus" />
        {t("computer.addAppAction")}
      </button>
      {isOpen && (
        <AppPicker
          settings={settings}
          trigger={trigger}
          close={(givesFocusBack) => {
            setOpen(false);
            if (givesFocusBack) trigger.current?.focus();
          }}
        />
      )}
    </>
  );
}
