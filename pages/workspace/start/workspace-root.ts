export { speakStoredLanguage } from "../store/page-language.ts";
export { mountWorkspace } from "./mount-workspace.tsx";

/** The workspace itself, fetched when somebody has signed in. */
export async function loadDesktopShell() {
  const { DesktopWorkspaceShell } = await import("../frame/desktop-workspace-shell.tsx");
  return DesktopWorkspaceShell;
}
