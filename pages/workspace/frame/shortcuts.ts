import { isChatActive } from "@zundra/protocol/chat-list";
import { useEffect } from "react";
import { useWorkspaceMenus } from "../menus/use-workspace-menus.ts";
import { isSidebarAbove } from "../sidebar/sidebar-actions.ts";
import { focusPrompt } from "../store/composer/focus-prompt.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";
import { useWorkspace } from "../store/workspace-context.tsx";
import { hasSidebarRoom } from "./automatic-sidebar.ts";
import { isShortcutKey, isTextCommand } from "../kit/shortcut-keys.ts";
import { toggleStage } from "./stage-target.ts";

interface Shortcut {
  key: string;
  /** Shift must be up; other shortcuts don't look at it. */
  withoutShift?: boolean;
  /** A browser keeps these keys for itself. */
  isDesktopOnly?: boolean;
  act: () => unknown;
}

/** Beside the search the sidebar tells where one is, if there is room for it. */
function openSearch({ ui }: WorkspaceController): void {
  ui.setUi({ searchShown: true, ...(hasSidebarRoom() && { sidebarCollapsed: false }) });
  // Its field is in the page only after it was drawn.
  requestAnimationFrame(() =>
    document.getElementById("chatSearch")?.focus({ preventScroll: true }),
  );
}

/** With the Control or Command key. */
const shortcutsOf = (
  store: WorkspaceController,
  addNewProject: () => void,
): readonly Shortcut[] => {
  const { ui, chats, getSnapshot } = store;
  const desktop = { isDesktopOnly: true };
  return [
    { key: "n", withoutShift: true, ...desktop, act: chats.newChat },
    { key: "o", withoutShift: true, ...desktop, act: addNewProject },
    { key: "b", act: () => ui.showSidebar(getSnapshot().sidebarCollapsed) },
    { key: "\\", act: () => toggleBeside(store) },
    { key: ",", act: () => ui.setUi({ settingsOpen: true, settingsTab: "general" }) },
    { key: ".", act: () => stopTurn(store) },
    { key: "k", act: () => openSearch(store) },
    { key: "[", ...desktop, act: () => chats.stepNavigation(-1) },
    { key: "]", ...desktop, act: () => chats.stepNavigation(1) },
    { key: "1", ...desktop, act: () => chats.activateModule("work") },
    { key: "2", ...desktop, act: () => chats.activateModule("code") },
  ];
};

/** Escape closes a sidebar that lies over the conversation. */
function leaveSidebar({ ui }: WorkspaceController, { key, target }: KeyboardEvent): void {
  const isInSidebar = target instanceof Element && target.closest("#sidebar") !== null;
  if (key === "Escape" && isInSidebar && isSidebarAbove()) ui.setUi({ sidebarCollapsed: true });
}

/**
 * Letters are for the message wherever nothing else takes them: whoever has pressed a button goes on writing. Beside
 * the chat one works on something else.
 */
function writeOn({ key, ctrlKey, metaKey, altKey, isComposing }: KeyboardEvent): void {
  const isLetter = key.length === 1 && key !== " " && !isComposing;
  if (!isLetter || ctrlKey || metaKey || altKey) return;
  const taking = "input, textarea, select, .popover, .canvas-panel";
  const isTaken = document.activeElement?.closest(taking);
  if (!isTaken && !document.querySelector("[aria-modal=true]")) focusPrompt();
}

/**
 * A modal dialog keeps the keys from what is behind it. A question of an agent and an opened picture belong to
 * their chat, which one may leave.
 */
const isBehindDialog = () =>
  document.querySelector("[aria-modal=true]:not(.question-dialog, .image-lightbox)") !== null;

/** Whoever closes a page of the web from within it goes on writing. */
function toggleBeside(store: WorkspaceController): void {
  const isInPage = !document.hasFocus();
  toggleStage(store);
  if (isInPage) focusPrompt();
}

/** What one wants to use in the panel, the best first. */
const placesBeside = ["[data-autofocus]", ".canvas-body [tabindex='0']", "iframe", "button"];

/**
 * F6 leads from the chat to what is open beside it, and back. A page of the web hands the key on, and has the
 * keyboard meanwhile.
 */
function changeSides({ browser }: WorkspaceController, event: KeyboardEvent): void {
  const { key, altKey, ctrlKey, metaKey, shiftKey } = event;
  const panel = document.querySelector<HTMLElement>(".canvas-panel");
  if (key !== "F6" || altKey || ctrlKey || metaKey || shiftKey || !panel) return;
  event.preventDefault();
  if (isBehindDialog()) return;
  if (panel.contains(document.activeElement) || !document.hasFocus()) {
    focusPrompt();
    return;
  }
  const page = panel.querySelector<HTMLElement>("[data-browser-id][data-state=ready]");
  if (page?.dataset.browserId) {
    browser.command(page.dataset.browserId, "focus");
    return;
  }
  const places = placesBeside.map((place) => panel.querySelector<HTMLElement>(place));
  places.find((place) => place !== null)?.focus({ focusVisible: true });
}

/** Enter never stops a turn, so that nobody does it by mistake. */
function stopTurn({ turns, notices, getSnapshot }: WorkspaceController): void {
  const { chat } = getSnapshot();
  if (chat && isChatActive(chat)) turns.stopCurrent().catch(notices.notifyError);
}

const isBrowserPage = () => document.documentElement.dataset.client === "web";

export function useShortcuts(): void {
  const { store } = useWorkspace();
  const { addNewProject } = useWorkspaceMenus();
  useEffect(() => {
    const shortcuts = shortcutsOf(store, addNewProject);
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented) return;
      leaveSidebar(store, event);
      changeSides(store, event);
      writeOn(event);
      // With Alt, some keyboards write signs such as "[".
      if (event.altKey || !(event.metaKey || event.ctrlKey) || isTextCommand(event)) return;
      const shortcut = shortcuts.find(
        (each) =>
          isShortcutKey(event, each.key) &&
          !(each.withoutShift && event.shiftKey) &&
          !(each.isDesktopOnly && isBrowserPage()),
      );
      const isReset = event.shiftKey && event.code === "Digit0" && !isBrowserPage();
      // Where the menu of the program has this key, it acts by itself.
      const resets = isReset && !store.api?.app?.onResetLayout;
      if (!shortcut && !resets) return;
      event.preventDefault();
      if (isBehindDialog()) return;
      if (shortcut) shortcut.act();
      else store.canvas.resetLayout({ includeWindow: true });
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [store, addNewProject]);
}
