import { lazy } from "react";

export { speakStoredLanguage } from "../store/page-language.ts";
export { mountWorkspace } from "./mount-workspace.tsx";

/** The workspace itself, fetched when somebody has signed in. */
export const DesktopShell = lazy(async () => {
  const { DesktopWorkspaceShell } = await import("../frame/desktop-workspace-shell.tsx");
  return { default: DesktopWorkspaceShell };
});
