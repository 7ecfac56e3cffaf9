import type { Preferences } from "@zundra/protocol/records/preferences";
import type { SystemServices } from "@zundra/shell/desktop-shell";
import type { NotificationTargets } from "../desktop/notification-targets.ts";
import type { DesktopNotifications } from "../notifications/desktop-notifications.ts";
import type { HandlersOf } from "./handlers.ts";

const macSettings = "x-apple.systempreferences:com.apple.Notifications-Settings.extension";

export interface NotificationOperationsOptions {
  notifications: Pick<DesktopNotifications, "status" | "test">;
  targets: NotificationTargets;
  preferences: () => Readonly<Preferences>;
  system: Pick<SystemServices, "openAddress">;
}

export function notificationOperations(
  options: NotificationOperationsOptions,
): HandlersOf<"notifications"> {
  const { notifications, targets, preferences, system } = options;
  return {
    "notifications:cloud": (_page, uid, message) => targets.receiveCloud(uid, message),
    "notifications:take-target": ({ window }) => targets.take(window),
    "notifications:status": () => notifications.status,
    "notifications:test": () =>
      preferences().desktopNotifications ? notifications.test() : "unconfirmed",
    async "notifications:open-settings"() {
      if (process.platform === "darwin") await system.openAddress(macSettings);
    },
  };
}
