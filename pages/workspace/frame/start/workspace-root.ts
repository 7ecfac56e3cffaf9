export { speakStoredLanguage } from "../../store/page/page-language.ts";
export { mountWorkspace } from "./mount-workspace.tsx";

/** The workspace itself, fetched when somebody has signed in. */
export async function loadDesktopShell() {
  const { DesktopWorkspaceShell } = await import("../desktop-workspace-shell.tsx");
  return DesktopWorkspaceShell;
}
