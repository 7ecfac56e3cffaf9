/**
 * The part of the browser's companion that opens windows, follows them, and speaks with the desktop.
 * The main process calls what `companion` has.
 */
import { chrome, type Area } from "./chrome-api.ts";
import type { WorkerCalls } from "./messages.ts";
import { tell } from "./tell.ts";

async function readWorkAreas(): Promise<Area[]> {
  const displays = await chrome.system.display.getInfo();
  return displays
    .toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
    .map(({ workArea }) => workArea);
}

const companion: WorkerCalls = {
  greet: () => void readWorkAreas().then((workAreas) => tell({ type: "worker-ready", workAreas })),
  openWindow: ({ url, ...area }) =>
    chrome.windows
      .create({ url, ...area, type: "popup" })
      // The browser refuses a place outside of the screen.
      .catch(() => chrome.windows.create({ url, type: "popup" })),
  focusWindow: (id: number) => chrome.windows.update(id, { focused: true }),
  notify: (id: string, options: Record<string, unknown>) =>
    chrome.notifications.create(id, { type: "basic", iconUrl: "icon.png", ...options }),
  clearNotification: (id: string) => chrome.notifications.clear(id),
  keepAwake: (awake: boolean) => {
    if (awake) chrome.power.requestKeepAwake("system");
    else chrome.power.releaseKeepAwake();
  },
};
Object.assign(globalThis, { companion });

chrome.windows.onBoundsChanged.addListener((window) => tell({ type: "window-changed", window }));
// The browser's own zoom, with Control and the wheel, is none that the menu knows of and could undo.
chrome.tabs.onUpdated.addListener((id, { status }) => {
  if (status === "loading") chrome.tabs.setZoomSettings(id, { mode: "disabled" }).catch(() => {});
});
chrome.notifications.onClicked.addListener((id) => tell({ type: "notification-clicked", id }));
chrome.notifications.onClosed.addListener((id) => tell({ type: "notification-closed", id }));
chrome.system.display.onDisplayChanged.addListener(() => {
  void readWorkAreas().then((workAreas) => tell({ type: "work-areas", workAreas }));
});

/** A browser offers its user much that has no place in the windows of a program. */
async function quietBrowser(): Promise<void> {
  const { network, services } = chrome.privacy;
  await Promise.all([
    chrome.downloads.setUiOptions({ enabled: false }),
    services.autofillAddressEnabled.set({ value: false }),
    services.autofillCreditCardEnabled.set({ value: false }),
    services.passwordSavingEnabled.set({ value: false }),
    services.translationServiceEnabled.set({ value: false }),
    // It would look outside for our own origin, which exists only in here.
    network.networkPredictionEnabled.set({ value: false }),
  ]);
}

void quietBrowser();
chrome.offscreen
  .createDocument({
    url: "page.html",
    reasons: ["CLIPBOARD", "MATCH_MEDIA"],
    justification: "Clipboard and appearance",
  })
  // It is still there when the browser starts the worker again.
  .catch(() => {});
companion.greet();
