import type { PageApi } from "@zundra/protocol/page-api/types";
import type { WorkspaceApi } from "../../store/workspace-api.ts";
import { pageQuery } from "./page-query.ts";

/**
 * Chooses what the page works against: the main process itself, or the account's workspace in the
 * cloud where a service is configured. A page in a browser of its own has neither.
 */
export async function resolveWorkspaceApi(pageApi: PageApi | undefined): Promise<WorkspaceApi> {
  if (!pageApi) throw new Error("These pages work inside the program alone.");
  const service = pageApi.workspaceCloud?.service;
  if (!service || !pageApi.identity) return pageApi;
  const { createCloudWorkspaceApi } = await import("../../../cloud/facade.ts");
  return createCloudWorkspaceApi({ host: pageApi, service, pageChat: pageQuery("chat") });
}
