import type { Preferences } from "@zundra/protocol/records/preferences";
import type { OpenWindows } from "../open-windows.ts";
import type { DesktopNotifications } from "./desktop-notifications.ts";
import {
  type AttentionKind,
  NOTIFICATION_EVENT_PREFERENCES,
  ZundraAttention,
} from "./event-notices.ts";
import type { UnreadMarks } from "./unread-marks.ts";

export interface AttentionWiring {
  windows: Pick<OpenWindows, "isReadingChat">;
  preferences: () => Readonly<Preferences>;
  isQuitting: () => boolean;
  marks: Pick<UnreadMarks, "markUnread" | "titleOf">;
  notifications: Pick<DesktopNotifications, "show">;
}

/** Makes what calls the user to a chat, as the preferences say. */
export function createAttention(wiring: AttentionWiring): ZundraAttention {
  const { windows, preferences, isQuitting, marks, notifications } = wiring;
  const enabled = (kind: AttentionKind) =>
    !isQuitting() &&
    preferences().desktopNotifications &&
    preferences()[NOTIFICATION_EVENT_PREFERENCES[kind]];
  return new ZundraAttention({
    enabled,
    isReading: (chatId) => windows.isReadingChat(chatId),
    whileReading: () => preferences().desktopNotificationScope === "always",
    previews: () => preferences().desktopNotificationPreviews,
    chatTitle: (chatId) => marks.titleOf(chatId),
    markUnread: (chatId) => marks.markUnread(chatId),
    show: (notice) => notifications.show(notice),
  });
}
