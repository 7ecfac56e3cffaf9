import type { NotificationStatus } from "@zundra/protocol/records/notifications";
import type { Preferences } from "@zundra/protocol/records/preferences";
import { useEffect, useState } from "react";
import { assistantErrorText } from "../facts/errors/assistant-error-text.ts";
import { useBusyAction } from "../kit/busy-action.ts";
import { Switch } from "../kit/page-pieces.tsx";
import { SelectRow } from "../kit/select-button.tsx";
import { SettingsGroup, SettingsRow } from "../kit/settings-rows.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { usePreferences } from "./use-preferences.ts";

type SwitchName = {
  [Name in keyof Preferences]: Preferences[Name] extends boolean ? Name : never;
}[keyof Preferences];

const events = [
  ["desktopNotificationCompleted", "notifications.completed"],
  ["desktopNotificationFailed", "notifications.failed"],
  ["desktopNotificationApproval", "notifications.approval"],
  ["desktopNotificationQuestion", "notifications.question"],
] as const;

export function NotificationsSettings() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const [test, setTest] = useState<TestResult>();
  const [preferences, save] = usePreferences();
  const isAllowed = preferences.desktopNotifications !== false;

  const change = (patch: Partial<Preferences>) => {
    setTest(undefined);
    save(patch);
  };
  const row = (name: SwitchName, title: string, isOn: boolean, description?: string) => (
    <SettingsRow
      key={name}
      title={t(title)}
      description={description && t(description)}
      control={
        <Switch
          label={t(title)}
          checked={isOn}
          disabled={busy || (name !== "desktopNotifications" && !isAllowed)}
          onChange={(isOn) => change({ [name]: isOn })}
        />
      }
    />
  );
  const { desktopNotificationSound, desktopNotificationPreviews } = preferences;

  return (
    <div id="general-notifications" className="settings-page">
      <SettingsGroup id="notification-delivery">
        <div className="card">
          {row("desktopNotifications", "notifications.toggle", isAllowed)}
          <SettingsRow
            title={t("notifications.when")}
            control={
              <SelectRow
                label={t("notifications.when")}
                value={preferences.desktopNotificationScope === "always" ? "always" : "background"}
                options={[
                  ["background", t("notifications.background")],
                  ["always", t("notifications.always")],
                ]}
                disabled={busy || !isAllowed}
                onChange={(scope) =>
                  change({ desktopNotificationScope: scope as "always" | "background" })
                }
              />
            }
          />
        </div>
        <Delivery
          test={test}
          canTest={isAllowed && !busy}
          sendTest={() =>
            void run(async () => {
              setTest(undefined);
              setTest(await store.api?.notifications?.test?.());
            })
          }
        />
      </SettingsGroup>
      <SettingsGroup id="notification-events" title={t("notifications.events")}>
        <div className="card">
          {events.map(([name, title]) => row(name, title, preferences[name] !== false))}
        </div>
      </SettingsGroup>
      <SettingsGroup id="notification-options" title={t("notifications.options")}>
        <div className="card">
          {row(
            "desktopNotificationSound",
            "notifications.sound",
            desktopNotificationSound === true,
          )}
          {row(
            "desktopNotificationPreviews",
            "notifications.previews",
            desktopNotificationPreviews === true,
            "notifications.previewsDescription",
          )}
        </div>
      </SettingsGroup>
    </div>
  );
}

type TestResult = "accepted" | "failed" | "unconfirmed" | undefined;

interface DeliveryProps {
  test: TestResult;
  canTest: boolean;
  sendTest: () => void;
}

/** Whether notices arrive; silent as long as there is nothing to tell. */
function Delivery({ test, canTest, sendTest }: DeliveryProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { status, error } = useNotificationStatus();
  const text =
    error ||
    (status === "failed" && t("notifications.status.failed")) ||
    (test && t(`notifications.test.${test}`));
  if (!text) return null;
  const isError = Boolean(error) || status === "failed" || test === "failed";
  const openSettings = store.api?.notifications?.openSettings;
  return (
    <div id="notification-system" className="settings-feedback">
      <p
        className={isError ? "settings-note settings-error" : "settings-note"}
        role={isError ? "alert" : "status"}
      >
        {text}
      </p>
      {isError && openSettings && document.documentElement.dataset.platform === "mac" && (
        <button
          type="button"
          className="button"
          onClick={() => void openSettings().catch(store.notices.notifyError)}
        >
          {t("notifications.openSettings")}
        </button>
      )}
      {isError && (
        <button
          type="button"
          className="button"
          disabled={!canTest || (status !== "ready" && status !== "failed")}
          onClick={sendTest}
        >
          {t("notifications.sendTest")}
        </button>
      )}
    </div>
  );
}

/** What the program last said counts more than an older answer on its way. */
function useNotificationStatus(): { status?: NotificationStatus; error?: string } {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const [state, setState] = useState<{ status?: NotificationStatus; error?: string }>({});
  useEffect(() => {
    const { notifications } = store.api ?? {};
    let isOver = false;
    const end = notifications?.onChanged?.((status) => {
      isOver = true;
      setState({ status });
    });
    notifications?.status?.().then(
      (status) => !isOver && setState({ status }),
      (error: unknown) => !isOver && setState({ error: assistantErrorText(error, t) }),
    );
    return () => {
      isOver = true;
      end?.();
    };
  }, [store, t]);
  return state;
}
