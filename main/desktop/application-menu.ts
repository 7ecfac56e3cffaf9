import type { EventArguments, EventChannel } from "@zundra/protocol/page-api/types";
import { settings } from "@zundra/protocol/settings";
import type { DesktopShell, MenuItem, MenuRole, ShellWindow } from "@zundra/shell/desktop-shell";
import { inBackground } from "../in-background.ts";
import { type OpenWindow, type OpenWindows, sendToWindowWhenReady } from "../open-windows.ts";
import { t } from "../texts.ts";

/** Events that tell a page what was chosen, and nothing more. */
type MenuChannel = {
  [Channel in EventChannel]: EventArguments<Channel> extends [] ? Channel : never;
}[EventChannel];

export interface ApplicationMenuOptions {
  shell: Pick<DesktopShell, "application" | "menus" | "system">;
  windows: Pick<OpenWindows, "all">;
  showMainWindow: () => Promise<OpenWindow | undefined>;
  createWindow: () => Promise<OpenWindow>;
  /** The pages come from a development server. */
  inDevelopment: boolean;
}

const separator: MenuItem = { type: "separator" };

const item = (key: string, role: MenuRole): MenuItem => ({ label: t(key), role });

/** Makes the application menu, in the language of the moment. */
export function buildMenu(options: ApplicationMenuOptions): void {
  const { shell, windows, showMainWindow, createWindow, inDevelopment } = options;
  const { application, menus, system } = shell;

  const tellMain = async (channel: MenuChannel) =>
    sendToWindowWhenReady(await showMainWindow(), channel);
  const tell = async (channel: MenuChannel, used: ShellWindow | undefined) => {
    const open = windows.all.find(({ window }) => window === used);
    if (open) sendToWindowWhenReady(open, channel);
    else await tellMain(channel);
  };
  const command = (key: string, channel: MenuChannel, accelerator: string): MenuItem => ({
    label: t(key),
    accelerator,
    click: (window) => inBackground(tell(channel, window)),
  });
  const about = { name: t("app.name"), version: application.version, credits: t("about.tagline") };

  menus.setApplicationMenu([
    {
      label: t("app.name"),
      submenu: [
        { label: t("menu.about"), click: () => application.showAbout(about) },
        separator,
        command("menu.settings", "app:settings", "CmdOrCtrl+,"),
        separator,
        item("menu.services", "services"),
        separator,
        item("menu.hide", "hide"),
        item("menu.hideOthers", "hide-others"),
        item("menu.showAll", "show-all"),
        separator,
        item("menu.quit", "quit"),
      ],
    },
    {
      label: t("menu.file"),
      submenu: [
        command("menu.newChat", "app:new-chat", "CmdOrCtrl+N"),
        { label: t("drafts.menu"), click: () => inBackground(tellMain("app:drafts")) },
        {
          label: t("menu.newWindow"),
          accelerator: "CmdOrCtrl+Shift+N",
          click: () => inBackground(createWindow()),
        },
        separator,
        item("menu.closeWindow", "close"),
      ],
    },
    {
      label: t("menu.edit"),
      submenu: [
        item("menu.undo", "undo"),
        item("menu.redo", "redo"),
        separator,
        item("menu.cut", "cut"),
        item("menu.copy", "copy"),
        item("menu.paste", "paste"),
        item("menu.pasteAndMatchStyle", "paste-and-match-style"),
        item("menu.delete", "delete"),
        item("menu.selectAll", "select-all"),
      ],
    },
    {
      label: t("menu.view"),
      submenu: [
        inDevelopment
          ? {
              label: t("menu.reload"),
              accelerator: "CmdOrCtrl+R",
              click: (window) => window?.contents.reload(),
            }
          : item("menu.reload", "reload"),
        item("menu.forceReload", "force-reload"),
        item("menu.devTools", "developer-tools"),
        separator,
        item("menu.actualSize", "reset-zoom"),
        item("menu.zoomIn", "zoom-in"),
        item("menu.zoomOut", "zoom-out"),
        separator,
        item("menu.fullScreen", "full-screen"),
      ],
    },
    {
      label: t("menu.window"),
      role: "window",
      submenu: [
        item("menu.minimize", "minimize"),
        item("menu.zoom", "zoom-window"),
        command("menu.resetLayout", "app:reset-layout", "CmdOrCtrl+Shift+0"),
        separator,
        item("menu.front", "front"),
      ],
    },
    {
      label: t("menu.help"),
      role: "help",
      submenu: [
        {
          label: t("menu.getKey"),
          click: () => inBackground(system.openAddress(settings.google.keyPage)),
        },
      ],
    },
  ]);
}
