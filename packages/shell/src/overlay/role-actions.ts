import type { MenuRole, ShellWindow, Windows } from "../desktop-shell.ts";

type ProtocolParameters = Record<string, unknown>;

/** What menu items with a role need from the core of the shell. */
export interface RoleServices {
  windows: Pick<Windows, "all">;
  quit(): void;
  showAbout(window: ShellWindow | undefined): void;
  /** Has the browser do it to the field that has the focus. */
  edit(window: ShellWindow, command: string): Promise<unknown>;
  /** Sends a command of the browser's protocol in the session of the window's page. */
  sendToPage(
    window: ShellWindow,
    method: string,
    parameters?: ProtocolParameters,
  ): Promise<unknown>;
  /** The same in the session of the browser itself. */
  sendToBrowser(method: string, parameters?: ProtocolParameters): Promise<unknown>;
}

export interface RoleActions {
  /** Whether the role does anything on this system. */
  supports(role: MenuRole): boolean;
  perform(role: MenuRole, window: ShellWindow | undefined): Promise<void>;
}

type WindowAction = (window: ShellWindow) => void | Promise<void>;

const editingCommands = {
  undo: "undo",
  redo: "redo",
  cut: "cut",
  copy: "copy",
  paste: "paste",
  "paste-and-match-style": "pasteAndMatchStyle",
  delete: "delete",
  "select-all": "selectAll",
} satisfies Partial<Record<MenuRole, string>>;

const zoomSteps = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];

export function createRoleActions(services: RoleServices): RoleActions {
  const { windows } = services;
  const zooms = new WeakMap<ShellWindow, number>();

  const edit =
    (command: string): WindowAction =>
    async (window) => {
      await services.edit(window, command);
    };

  const zoom =
    (next: (zoom: number) => number | undefined): WindowAction =>
    async (window) => {
      const scale = next(zooms.get(window) ?? 1);
      if (scale === undefined) return;
      zooms.set(window, scale);
      // Zeros leave everything but the scale as the window has it.
      const metrics = { width: 0, height: 0, deviceScaleFactor: 0, mobile: false, scale };
      await services.sendToPage(window, "Emulation.setDeviceMetricsOverride", metrics);
    };

  const toggleDeveloperTools: WindowAction = async (window) => {
    const { targetInfo } = (await services.sendToPage(window, "Target.getTargetInfo")) as {
      targetInfo: { targetId: string };
    };
    const page = { targetId: targetInfo.targetId };
    const tools = (await services.sendToBrowser("Target.getDevToolsTarget", page)) as {
      targetId?: string;
    };
    if (tools.targetId) await services.sendToBrowser("Target.closeTarget", tools);
    else await services.sendToBrowser("Target.openDevTools", page);
  };

  const windowActions: Partial<Record<MenuRole, WindowAction>> = {
    ...Object.fromEntries(
      Object.entries(editingCommands).map(([role, command]) => [role, edit(command)]),
    ),
    reload: ({ contents }) => contents.reload(),
    "force-reload": ({ contents }) => contents.reload({ bypassCache: true }),
    "developer-tools": toggleDeveloperTools,
    "reset-zoom": zoom(() => 1),
    "zoom-in": zoom((zoom) => zoomSteps.find((step) => step > zoom)),
    "zoom-out": zoom((zoom) => zoomSteps.findLast((step) => step < zoom)),
    "full-screen": (window) => window.setFullScreen(!window.isFullScreen()),
    minimize: (window) => window.minimize(),
    "zoom-window": (window) => (window.isMaximized() ? window.unmaximize() : window.maximize()),
    close: (window) => window.close(),
  };

  const programActions: Partial<Record<MenuRole, (window: ShellWindow | undefined) => void>> = {
    about: (window) => services.showAbout(window),
    quit: () => services.quit(),
    hide: () => {
      for (const window of windows.all()) window.minimize();
    },
    front: (window) => {
      for (const other of windows.all()) if (other !== window) other.moveTop();
      window?.moveTop();
    },
  };

  return {
    supports: (role) => role in windowActions || role in programActions,
    perform: async (role, window) => {
      programActions[role]?.(window);
      if (!window || window.isDestroyed()) return;
      try {
        await windowActions[role]?.(window);
      } catch (error) {
        // A page that went away meanwhile has nothing left to act on.
        if (!window.isDestroyed()) console.warn(`The menu's "${role}" failed:`, error);
      }
    },
  };
}
