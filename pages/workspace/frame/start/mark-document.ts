import type { ClientProfile } from "../../store/page/client-profile.ts";
import type { WorkspaceApi } from "../../store/workspace-api.ts";

function systemOf(name: string): "mac" | "win32" | "linux" {
  if (name.includes("Mac")) return "mac";
  return name.includes("Win") ? "win32" : "linux";
}

/** Tells the styles where the page is shown. */
export function markDocument(client: ClientProfile, api: WorkspaceApi | undefined): void {
  const system = systemOf(navigator.platform);
  const hasOwnWindow = client.platform === "macos" && system === "mac" && api?.app?.ready;
  Object.assign(document.documentElement.dataset, {
    client: client.platform,
    shell: client.shell,
    platform: system,
    // Where the window has none of the system's, the shell has written it.
    titlebar: hasOwnWindow ? "inset" : (document.documentElement.dataset.titlebar ?? "none"),
  });
}
