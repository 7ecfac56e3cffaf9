import type { WorkspaceApi } from "../../store/workspace-api.ts";

type AgentAppsApi = NonNullable<WorkspaceApi["agentApps"]>;

/** As they were read last, so that a page has the right buttons at once. */
const known = new WeakMap<AgentAppsApi, ReadonlySet<string>>();

export const knownRunningApps = (api: AgentAppsApi | undefined): ReadonlySet<string> =>
  (api && known.get(api)) ?? new Set();

/** The agents' desktop apps that run now. What can't be asked leaves them as they were. */
export async function readRunningApps(api: AgentAppsApi | undefined): Promise<ReadonlySet<string>> {
  const apps = await api?.list?.().catch(() => undefined);
  if (api && apps) known.set(api, new Set(apps.flatMap((app) => (app.running ? app.target : []))));
  return knownRunningApps(api);
}
