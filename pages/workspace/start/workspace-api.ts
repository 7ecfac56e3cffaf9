import type { PageApi } from "@zundra/protocol/page-api/types";
import type { WorkspaceApi } from "../store/workspace-api.ts";

/**
 * Chooses what the page works against: the main process itself. A cloud workspace, and a page in a
 * browser of its own, need a client that these pages don't have.
 */
export async function resolveWorkspaceApi(pageApi: PageApi | undefined): Promise<WorkspaceApi> {
  if (pageApi && !(pageApi.identity && pageApi.workspaceCloud)) return pageApi;
  throw new Error("These pages have no client for a cloud workspace.");
}
