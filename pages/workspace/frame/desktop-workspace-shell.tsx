import { useCallback, useEffect, useLayoutEffect } from "react";
import type { CSSProperties, ReactNode } from "react";
import { CanvasPanel } from "../canvas/canvas-panel.tsx";
import { OpenedAnnouncer } from "../canvas/opened-announcer.tsx";
import { canvasItemsOfChat } from "../canvas/chat-items.ts";
import { Composer } from "../chat/composer/composer.tsx";
import { ConversationView } from "../chat/conversation/conversation-view.tsx";
import { ExportDialogHost } from "./dialogs/export-dialog.tsx";
import { ForkDialog } from "./dialogs/fork-dialog.tsx";
import { ShareDialogHost } from "./dialogs/share/share-dialog.tsx";
import { SavedDraftsHost } from "./dialogs/saved-drafts-dialog.tsx";
import { useActiveAssistant } from "../kit/assistants/assistants-context.ts";
import { useAssistantThread } from "../kit/assistants/thread-context.ts";
import { afterPaint } from "../kit/after-paint.ts";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import { chatViewState } from "../facts/open-chat.ts";
import { WorkspaceSearchPalette } from "./palette/search-palette.tsx";
import { RequestDialogHost } from "../chat/requests/request-dialog-host.tsx";
import { SettingsView } from "../settings/settings-view.tsx";
import { WorkspaceSidebar } from "../sidebar/workspace-sidebar.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { useAutomaticSidebar, useSidebarFocus } from "./automatic-sidebar.ts";
import { installOverlayScrollBars } from "./scroll-bars/overlay-scroll-bars.ts";
import { NoticeBar } from "../kit/notice-bar.tsx";
import { useShortcuts } from "./shortcuts.ts";
import { Toolbar } from "./toolbar.tsx";
import { windowTitleFor } from "../facts/window-title.ts";
import "./frame.css";
import "./window.css";

function WindowTitle() {
  const chatTitle = useWorkspaceValue(({ chat }) => chat?.title ?? "");
  const title = useActiveAssistant()?.bot.name ?? chatTitle;
  // A new chat is called so in the language that was chosen last.
  useTranslation();
  const name = windowTitleFor(title);
  useEffect(
    () =>
      afterPaint(() => {
        document.title = name;
      }),
    [name],
  );
  return null;
}

/** A menu belongs to what is shown, and goes with it. */
function useMenuEnd(): void {
  const { snapshot } = useWorkspace();
  const { closeMenu } = useMenuHost();
  const { module, selected, canvasOpen, canvasExpanded, sidebarCollapsed, settingsOpen } = snapshot;
  useEffect(
    () => closeMenu(),
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each of them is another place
    [closeMenu, module, selected, canvasOpen, canvasExpanded, sidebarCollapsed, settingsOpen],
  );
}

function ChatWorkspace({ children }: { children: ReactNode }) {
  const isWelcome = useWorkspaceValue((snapshot) => chatViewState(snapshot).welcome);
  const isNew = useWorkspaceValue(({ chat }) => chat === null);
  const isCovered = useWorkspaceValue(
    ({ canvasOpen, canvasItem, canvasExpanded }) => canvasOpen && !!canvasItem && canvasExpanded,
  );
  const thread = useAssistantThread();
  const classes = `${isWelcome && !thread ? " empty" : ""}${isNew ? " new-conversation" : ""}`;
  return (
    <section
      id="chatWorkspace"
      className={`chat-workspace${classes}`}
      data-assistant-im={thread ? "true" : undefined}
      data-assistant-empty={thread && isWelcome ? "true" : undefined}
      inert={isCovered}
    >
      {children}
    </section>
  );
}

/** Around what it holds, which isn't drawn again when the frame changes. */
function Frame({ children }: { children: ReactNode }) {
  const { snapshot } = useWorkspace();
  useMenuEnd();
  const { module, sidebarCollapsed, sidebarWidth } = snapshot;
  useSidebarFocus(sidebarCollapsed);
  const { canvasOpen, canvasItem, canvasExpanded } = snapshot;
  const hasCanvas = canvasOpen && canvasItem !== null;
  const hasDrawer = useAssistantThread()?.isInfoOpen === true;
  return (
    <div
      id="app"
      className="app-shell"
      data-module={module}
      data-sidebar-collapsed={sidebarCollapsed || undefined}
      data-canvas-open={hasCanvas || hasDrawer || undefined}
      data-canvas-expanded={(hasCanvas && canvasExpanded) || undefined}
      style={{ "--sidebar-w": `${sidebarWidth}px` } as CSSProperties}
    >
      {children}
    </div>
  );
}

function CanvasHost() {
  const isOpen = useWorkspaceValue(({ canvasOpen, canvasItem }) => canvasOpen && !!canvasItem);
  return isOpen && <ChatCanvas />;
}

function ChatCanvas() {
  const items = useWorkspaceValue(canvasItemsOfChat);
  return <CanvasPanel items={items} />;
}

/** Below the toolbar, and beside the conversation: what belongs to an assistant's. */
function AssistantBars() {
  const thread = useAssistantThread();
  return (
    thread && (
      <>
        <thread.AssistantSearchBar />
        <thread.AssistantPinnedBar />
        <thread.AssistantBriefings />
      </>
    )
  );
}

function AssistantDrawer() {
  const thread = useAssistantThread();
  return thread && <thread.AssistantInfoDrawer />;
}

function SearchHost() {
  const { store, snapshot } = useWorkspace();
  const close = useCallback(() => store.ui.setUi({ searchShown: false, search: "" }), [store]);
  return snapshot.searchShown && <WorkspaceSearchPalette close={close} />;
}

/** Tells the styles. With ":has(…)" they would look for the frame at each change of the page. */
function markFramed(): () => void {
  const { dataset } = document.documentElement;
  dataset.framed = "";
  return () => {
    delete dataset.framed;
  };
}

/** The window: chats and projects, the conversation, and what was made beside it. */
export function DesktopWorkspaceShell() {
  useAutomaticSidebar();
  useShortcuts();
  useLayoutEffect(markFramed, []);
  useEffect(installOverlayScrollBars, []);
  return (
    <>
      <Frame>
        <WorkspaceSidebar />
        <main id="main" className="main">
          <ChatWorkspace>
            <Toolbar />
            <AssistantBars />
            <NoticeBar />
            <div className="conversation-stage">
              <ConversationView />
              <Composer />
            </div>
          </ChatWorkspace>
          <AssistantDrawer />
          <CanvasHost />
          <OpenedAnnouncer />
        </main>
      </Frame>
      <WindowTitle />
      <SettingsView />
      <SearchHost />
      <RequestDialogHost />
      <SavedDraftsHost />
      <ExportDialogHost />
      <ShareDialogHost />
      <ForkDialog />
    </>
  );
}
