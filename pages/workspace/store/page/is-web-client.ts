import type { WorkspaceController } from "../workspace-controller.ts";

/** The pages run in an ordinary browser, without the program on this computer: nothing can be started here. */
export const isWebClient = (store: Pick<WorkspaceController, "api" | "clientProfile">): boolean =>
  store.clientProfile.platform === "web" && !store.api?.surfaces;
