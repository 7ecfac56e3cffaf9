import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { EntitlementSync } from "./billing/entitlement-sync.ts";
import type { DesktopNotifications } from "./notifications/desktop-notifications.ts";
import type { ZundraAttention } from "./notifications/event-notices.ts";
import { type OpenWindows, windowTitle } from "./open-windows.ts";

const soonMs = 200;
/** A turn that streams tells of changes all the time. */
const whileRunningMs = 1200;

export interface EventForwarding {
  windows: OpenWindows;
  hasActiveSession: () => boolean;
  attention: Pick<ZundraAttention, "handle">;
  notifications: Pick<DesktopNotifications, "dismiss" | "dismissChat">;
  /** The chat's row as it is now. */
  summaryOf: (chatId: string) => ChatSummary | undefined;
  sync: Pick<EntitlementSync, "scheduleEntitlementSync">;
}

/**
 * Brings what happens in chats to the windows, and to the user who looks elsewhere. Nobody who isn't
 * signed in hears of anything.
 */
export function forwardEvents(options: EventForwarding): (event: WorkbenchEvent) => void {
  const { windows, hasActiveSession, attention, notifications, summaryOf } = options;
  return (event) => {
    if (!hasActiveSession()) return;
    if (event.type === "turn-changed") {
      // Only those who look at it need every word.
      windows.send(windows.showing(event.chatId), "workbench:event", event);
      return;
    }
    if (event.type === "request-resolved") notifications.dismiss(`request:${event.id}`);
    const isArchived = event.type === "chat-updated" && event.chat.archived;
    if (event.type === "chat-deleted" || isArchived) notifications.dismissChat(event.chatId);
    attention.handle(event);
    syncCredits(event, options.sync);
    windows.broadcast("workbench:event", withUnread(event, summaryOf));
    keepTitles(event, windows);
  };
}

/** The chat may have been marked unread just now. */
function withUnread(
  event: WorkbenchEvent,
  summaryOf: EventForwarding["summaryOf"],
): WorkbenchEvent {
  if (event.type !== "chat-updated") return event;
  const unread = summaryOf(event.chatId)?.unread;
  return unread === event.chat.unread ? event : { ...event, chat: { ...event.chat, unread } };
}

function syncCredits(event: WorkbenchEvent, sync: EventForwarding["sync"]): void {
  if (event.type === "usage-updated") sync.scheduleEntitlementSync(soonMs, true);
  if (event.type !== "chat-updated") return;
  const hasEnded = event.chat.status === "idle" || event.chat.status === "error";
  if (hasEnded) sync.scheduleEntitlementSync(soonMs, true);
  else sync.scheduleEntitlementSync(whileRunningMs);
}

function keepTitles(event: WorkbenchEvent, windows: OpenWindows): void {
  if (event.type === "chat-updated") {
    for (const { window } of windows.showing(event.chatId)) {
      window.setTitle(windowTitle(event.chat.title));
    }
  }
  if (event.type === "chat-deleted") {
    for (const open of windows.showing(event.chatId)) {
      open.chatId = null;
      open.window.setTitle(windowTitle());
    }
  }
}
