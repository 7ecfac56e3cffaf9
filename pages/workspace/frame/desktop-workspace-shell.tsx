import { t } from "@zundra/localization/strings";
import { useEffect } from "react";
import type { CSSProperties } from "react";
import { Composer } from "../composer/composer.tsx";
import { ConversationView } from "../conversation/conversation-view.tsx";
import { ExportDialogHost } from "../dialogs/export-dialog.tsx";
import { SavedDraftsHost } from "../dialogs/saved-drafts-dialog.tsx";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import { chatViewState } from "../layout-rules.ts";
import { WorkspaceSearchPalette } from "../palette/search-palette.tsx";
import { RequestDialogHost } from "../requests/request-dialog-host.tsx";
import { WorkspaceSidebar } from "../sidebar/workspace-sidebar.tsx";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { useAutomaticSidebar, useSidebarFocus } from "./automatic-sidebar.ts";
import { installOverlayScrollBars } from "./scroll-bars/overlay-scroll-bars.ts";
import { NoticeBar } from "./notice-bar.tsx";
import { useShortcuts } from "./shortcuts.ts";
import { Toolbar } from "./toolbar.tsx";
import { windowTitleFor } from "./window-title.ts";
import "./frame.css";

function useWindowTitle(): void {
  const title = useWorkspaceValue(({ chat }) => chat?.title ?? "");
  useEffect(() => {
    document.title = windowTitleFor(title, t("app.name"));
  }, [title]);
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

function ChatWorkspace() {
  const isWelcome = useWorkspaceValue((snapshot) => chatViewState(snapshot).welcome);
  const isNew = useWorkspaceValue(({ chat }) => chat === null);
  const isCovered = useWorkspaceValue(
    ({ canvasOpen, canvasItem, canvasExpanded }) => canvasOpen && !!canvasItem && canvasExpanded,
  );
  const classes = `${isWelcome ? " empty" : ""}${isNew ? " new-conversation" : ""}`;
  return (
    <section id="chatWorkspace" className={`chat-workspace${classes}`} inert={isCovered}>
      <Toolbar />
      <NoticeBar />
      <div className="conversation-stage">
        <ConversationView />
        <Composer />
      </div>
    </section>
  );
}

/** The frame of the window: chats and projects, the conversation, and what was made beside it. */
export function DesktopWorkspaceShell() {
  const { store, snapshot } = useWorkspace();
  useWindowTitle();
  useMenuEnd();
  useAutomaticSidebar();
  useShortcuts();
  useEffect(installOverlayScrollBars, []);
  const { module, sidebarCollapsed, sidebarWidth, searchShown } = snapshot;
  useSidebarFocus(sidebarCollapsed);
  const { canvasOpen, canvasItem, canvasExpanded } = snapshot;
  const hasCanvas = canvasOpen && canvasItem !== null;
  const closeSearch = () => store.ui.setUi({ searchShown: false, search: "" });
  return (
    <>
      <div
        id="app"
        className="app-shell"
        data-module={module}
        data-sidebar-collapsed={sidebarCollapsed || undefined}
        data-canvas-open={hasCanvas || undefined}
        data-canvas-expanded={(hasCanvas && canvasExpanded) || undefined}
        style={{ "--sidebar-w": `${sidebarWidth}px` } as CSSProperties}
      >
        <WorkspaceSidebar />
        <main id="main" className="main">
          <ChatWorkspace />
        </main>
      </div>
      {searchShown && <WorkspaceSearchPalette close={closeSearch} />}
      <RequestDialogHost />
      <SavedDraftsHost />
      <ExportDialogHost />
    </>
  );
}
