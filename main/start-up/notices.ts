import type { NotificationTarget } from "@zundra/protocol/records/notifications";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { NotificationTargets } from "../desktop/notification-targets.ts";
import { inBackground } from "../in-background.ts";
import { DesktopNotifications } from "../notifications/desktop-notifications.ts";
import { notificationOperations } from "../page-api/notification-operations.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import { t } from "../texts.ts";
import type { Desktop } from "./desktop.ts";

export interface NoticesOptions {
  shell: Pick<DesktopShell, "application" | "notifications" | "system">;
  life: ProgramLife;
  /** The user id of the account that is signed in. */
  account: () => string | undefined;
  preferences: PreferenceStore;
  desktop: Desktop;
  /** Whether it can still be shown in a chat that is kept on this computer. */
  isInLocalChat: (target: NotificationTarget) => boolean;
}

/** Makes what shows notices and leads from them to their chats. */
export function openNotices(options: NoticesOptions) {
  const { shell, life, account, preferences, desktop, isInLocalChat } = options;
  const { windows, maker } = desktop;
  const notifications: DesktopNotifications = new DesktopNotifications({
    native: shell.notifications,
    // macOS shows only those of installed programs.
    preview: process.platform === "darwin" && !shell.application.packaged,
    account: () => (life.quitting ? undefined : account()),
    sound: () => preferences.current.desktopNotificationSound,
    open: (target, owner) => inBackground(targets.openNotificationTarget(target, owner)),
    translate: t,
    changed: (status) => windows.broadcast("notifications:changed", status),
  });
  const targets = new NotificationTargets({
    windows,
    account,
    createWindow: (request) => maker.createWindow(request),
    isInLocalChat,
    notices: notifications,
  });
  /** Takes from the screen, and forgets, what was meant for the account. */
  const clear = () => {
    targets.clear();
    notifications.clear();
  };
  life.onQuitBegun(clear);
  const operations = [
    notificationOperations({
      notifications,
      targets,
      preferences: () => preferences.current,
      system: shell.system,
    }),
  ];
  return { notifications, targets, clear, operations };
}
