import type { WorkspaceController } from "../../store/workspace-controller.ts";

/** Opens an address with whatever the system has for it. Rejects when that is refused. */
export async function openOutside(
  { api }: Pick<WorkspaceController, "api">,
  address: string,
): Promise<void> {
  if (api?.app?.openExternal) await api.app.openExternal(address);
  else window.open(address, "_blank", "noopener,noreferrer");
}
