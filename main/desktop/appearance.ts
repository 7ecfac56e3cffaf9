import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Appearance } from "@zundra/protocol/records/preferences";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import type { OpenWindows } from "../open-windows.ts";

export interface AppearanceOptions {
  shell: Pick<DesktopShell, "application" | "theme" | "system">;
  windows: Pick<OpenWindows, "all">;
  /** What the user has chosen. */
  chosen: () => Appearance;
}

/** What a window shows before its page: the page's own ground (`--ground-beside`). */
export const windowGround = ({ dark }: { dark: boolean }) => (dark ? "#202225" : "#f2f1ee");

/** Makes windows light or dark, as the user or the system wants them. */
export function followAppearance({ shell, windows, chosen }: AppearanceOptions): () => void {
  const { application, theme, system } = shell;

  const paint = () => {
    for (const { window } of windows.all) window.setBackgroundColor(windowGround(theme));
  };
  const updateDockAppearance = () => {
    const icon = join(application.resourcesFolder, theme.dark ? "icon-dark.png" : "icon.png");
    if (process.platform === "darwin" && existsSync(icon)) system.setDockIcon(icon);
  };
  theme.onChanged(() => {
    paint();
    updateDockAppearance();
  });
  updateDockAppearance();

  return () => {
    theme.source = chosen();
    paint();
  };
}
