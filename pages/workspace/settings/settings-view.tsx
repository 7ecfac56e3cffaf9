import { type ComponentType, useEffect, useRef } from "react";
import { Callout } from "../kit/callout.tsx";
import { Dialog } from "../kit/dialog.tsx";
import { IconButton } from "../kit/icon-button.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { NoticeBar } from "../kit/notice-bar.tsx";
import { PageHeader } from "../kit/page-pieces.tsx";
import { RenderBoundary } from "../kit/render-boundary.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { readRunningApps } from "./agents/running-apps.ts";
import { prefetchBrowserSettings } from "./browser/browser-sites.ts";
import { prefetchComputerSettings } from "./computer/computer-apps.ts";
import { pageForTab, type SettingsPage, settingsPages, type SettingsViewEntry } from "./pages.tsx";
import { settingsPanelId, SettingsSubnav } from "./settings-subnav.tsx";
import { useFreshSettings } from "./use-fresh-settings.ts";
import { useSectionInView } from "./use-section-in-view.ts";
import "./settings.css";

/** The window of the settings, while it is open. */
export function SettingsView() {
  const isOpen = useWorkspaceValue(({ settingsOpen }) => settingsOpen);
  return isOpen ? <SettingsWindow /> : null;
}

function SettingsWindow() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const pages = settingsPages(store);
  const shown = pageForTab(pages, snapshot.settingsTab);
  useFreshSettings(shown?.tab);
  useSectionInView("settings-content", shown?.tab, snapshot.settingsSection);
  useEffect(() => {
    prefetchBrowserSettings(store.api?.browser);
    prefetchComputerSettings(store.api?.computer);
    void readRunningApps(store.api?.agentApps);
  }, [store]);
  const close = () => store.ui.setUi({ settingsOpen: false });
  return (
    <Dialog labelledBy="settingsTitle" className="settings" layerPriority={20} onClose={close}>
      <nav className="settings-nav" aria-labelledby="settingsTitle">
        <h2 id="settingsTitle">{t("settings.title")}</h2>
        {pages.map((page) => (
          <NavEntry key={page.tab} page={page} isShown={page === shown} />
        ))}
      </nav>
      <IconButton icon="x" label={t("settings.close")} className="close-button" onClick={close} />
      <div id="settings-content" className="settings-content">
        <NoticeBar inSettings />
        {shown && (
          <>
            <PageHeader title={t(shown.titleKey)} intro={shown.introKey && t(shown.introKey)} />
            {shown.views ? (
              <Views views={shown.views} active={snapshot.settingsTab} />
            ) : (
              <div id={settingsPanelId} className="settings-page">
                {shown.Page && <Content Page={shown.Page} />}
              </div>
            )}
          </>
        )}
      </div>
    </Dialog>
  );
}

/** A page that can't be drawn leaves the others, and the window. */
function Content({ Page }: { Page: ComponentType }) {
  const { t } = useTranslation();
  const failed = <Callout tone="error">{t("feedback.general.title")}</Callout>;
  return (
    <RenderBoundary resetKey={Page} fallback={failed}>
      <Page />
    </RenderBoundary>
  );
}

/** One of several pages under one title; a link that names none leads to the first. */
function Views({ views, active }: { views: readonly SettingsViewEntry[]; active: string }) {
  const { t } = useTranslation();
  const shown = views.find(({ view }) => view === active) ?? views[0];
  if (!shown) return null;
  return (
    <>
      <SettingsSubnav items={views} active={shown.view} />
      <div
        key={shown.view}
        id={settingsPanelId}
        className="settings-page"
        role="tabpanel"
        aria-label={t(shown.labelKey)}
      >
        <Content Page={shown.Page} />
      </div>
    </>
  );
}

function NavEntry({ page, isShown }: { page: SettingsPage; isShown: boolean }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { tab, icon, titleKey, beginsGroup, endsGroup } = page;
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (isShown) button.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [isShown]);
  return (
    <>
      {beginsGroup && <div className="settings-nav-divider" />}
      <div className="settings-nav-entry">
        <button
          ref={button}
          type="button"
          data-settings-tab={tab}
          aria-current={isShown ? "page" : undefined}
          data-autofocus={isShown || undefined}
          onClick={() => store.ui.setUi({ settingsTab: tab })}
        >
          <Icon name={icon} />
          {t(titleKey)}
        </button>
      </div>
      {endsGroup && <div className="settings-nav-divider" />}
    </>
  );
}
