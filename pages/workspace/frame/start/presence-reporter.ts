import { isChatActive } from "@zundra/protocol/chat-list";
import type { DevicePresence } from "@zundra/protocol/session";
import { isAnyChatActive } from "../../store/chat-list/active-chats.ts";
import type { WorkspaceController } from "../../store/workspace-controller.ts";

/** Somebody who types is told of at most this often, in milliseconds. */
const interactionPause = 10_000;
const interactions = ["pointerdown", "keydown", "wheel", "touchstart", "scroll"] as const;

const platformOf = (system: string): DevicePresence["platform"] =>
  system.includes("Mac") ? "macos" : system.includes("Win") ? "windows" : "web";

/**
 * Tells the cloud whether somebody is at this page, and at which chat: by this it knows where to call
 * them, and what they have seen. Ends with the returned function.
 */
export function startPresenceReporter(store: WorkspaceController): () => void {
  const devices = store.api?.cloudDevices;
  if (!devices) return () => undefined;
  const platform = platformOf(navigator.platform);
  const listening = new AbortController();
  let lastInteractionAt = 0;
  let sentAt = 0;
  let sent = "";
  let timer: ReturnType<typeof setTimeout> | undefined;

  const report = () => {
    const { identity, selected, chat, chats } = store.getSnapshot();
    const uid = identity.status === "signed-in" ? identity.user?.uid : undefined;
    if (!uid) {
      sent = "";
      lastInteractionAt = 0;
      return;
    }
    const visible = document.visibilityState === "visible";
    const state: Omit<DevicePresence, "lastInteractionAt"> = {
      deviceId: devices.deviceId,
      platform,
      visible,
      focused: visible && document.hasFocus(),
      activeChatId: selected,
      working: (chat !== null && isChatActive(chat)) || isAnyChatActive(chats),
    };
    const now = JSON.stringify([uid, state]);
    if (now === sent) return;
    sent = now;
    sentAt = Date.now();
    devices.presence({ ...state, lastInteractionAt });
  };
  /** Also when nothing has changed but the time. */
  const reportInteraction = () => {
    sent = "";
    report();
  };
  const interacted = () => {
    lastInteractionAt = Date.now();
    const wait = sentAt + interactionPause - lastInteractionAt;
    if (wait <= 0) reportInteraction();
    else {
      timer ??= setTimeout(() => {
        timer = undefined;
        reportInteraction();
      }, wait);
    }
  };
  const focusChanged = () => {
    if (document.hasFocus()) lastInteractionAt = Date.now();
    report();
  };

  const { signal } = listening;
  for (const type of interactions) {
    addEventListener(type, interacted, { passive: true, capture: true, signal });
  }
  document.addEventListener("visibilitychange", focusChanged, { signal });
  addEventListener("focus", focusChanged, { signal });
  addEventListener("blur", report, { signal });
  const unsubscribe = store.subscribe(report);
  focusChanged();
  return () => {
    listening.abort();
    unsubscribe();
    clearTimeout(timer);
  };
}
