import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { createDebouncedTask, type DebouncedTask } from "../debounced-task.ts";
import type { FacadeContext } from "../facade-context.ts";
import { type CloudExtensions, readCloudExtensions, withCloud } from "./cloud-extensions.ts";

type Own = NonNullable<WorkspaceApi["extensions"]>;

const path = "/v1/workspace/extensions";
/** In front of the path of a skill that another device has brought. */
const cloudSkill = "cloud-extension:";
/** Whatever failed is seldom well again in a moment. In milliseconds. */
const retryDelay = 60_000;

/** After them, the cloud gets what this device has now. */
const changes = [
  "removeMcp",
  "setMcpEnabled",
  "importSkill",
  "removeSkill",
  "setSkillEnabled",
  "installPlugin",
  "uninstallPlugin",
  "removeMarketplace",
  "saveCustomization",
  "removeCustomization",
] as const satisfies readonly (keyof Own)[];

/**
 * What agents can use: this device's own, which goes to the account's cloud workspace too, and what the account has
 * there from elsewhere.
 */
export function extensionsGroup(context: FacadeContext): Pick<WorkspaceApi, "extensions"> {
  const { host, request, onAccount, synced, unavailable } = context;
  const own = host.extensions;
  if (!own?.list || !own.syncCloud) return own ? { extensions: own } : {};
  const { list, syncCloud } = own;
  let worker: DebouncedTask | undefined;
  let source: string | undefined;
  /** As the page has seen it last. */
  let known: { here: ReadonlySet<string>; cloud: CloudExtensions } | undefined;
  const problems = new Set<string>();

  onAccount((account) => {
    worker = createDebouncedTask(
      async () => {
        if (!account.client.isOnline) return;
        const result = await syncCloud();
        if (!account.isCurrent()) return;
        source = result.source;
        problems.clear();
        for (const problem of result.errors) problems.add(problem);
        synced("extensions");
      },
      {
        retryDelay,
        onError(error) {
          // No other attempt changes that: it stands where the extensions do.
          if (error instanceof Error && error.message.includes("belong to another account")) {
            problems.add(error.message);
            return;
          }
          unavailable(
            "extensions",
            "Extensions could not be synchronized. Their local files were preserved.",
          );
        },
      },
    );
    worker.schedule(true);
    account.onEnd(() => {
      worker?.dispose();
      source = known = undefined;
      problems.clear();
    });
  });

  const followed = Object.fromEntries(
    changes
      .filter((name) => own[name])
      .map((name) => [
        name,
        async (...given: never[]) => {
          const answer: unknown = await (own[name] as (...args: never[]) => unknown)(...given);
          worker?.schedule(true);
          return answer;
        },
      ]),
  ) as Own;

  /** The cloud has a server of this name. */
  const isInCloud = (name: string) =>
    known?.cloud.managedMcp.some((server) => server.name === name) ?? false;
  const isHere = (name: string) => !known || known.here.has(name) || !isInCloud(name);
  const forget = (name: string) => request(`${path}/mcp/${encodeURIComponent(name)}`, "DELETE");

  const turnCloudSkill = (skill: string, enabled: boolean) =>
    request(`${path}/skills`, "PATCH", { path: skill, enabled });

  return {
    extensions: {
      ...own,
      ...followed,
      async list(ask) {
        const [here, cloud] = await Promise.all([
          list(ask),
          // Without the service, what is here is all there is.
          request(path).then(readCloudExtensions, () => undefined),
        ]);
        if (!cloud) return here;
        known = { here: new Set(here.managedMcp.map(({ name }) => name)), cloud };
        const all = withCloud(here, cloud, source);
        return { ...all, errors: [...all.errors, ...problems] };
      },
      async addMcp(server) {
        const { name, url, headers, preserveHeaders } = server;
        const inCloud = known?.cloud.managedMcp.find((other) => other.name === name);
        const isSame = inCloud?.url === url && !headers && preserveHeaders;
        // Its headers are in the cloud alone: saved anew from here, it would lose them.
        if (!isHere(name) && isSame) return;
        await own.addMcp?.(server);
        // The synchronisation brings it as it is now, and never changes one that is there.
        if (url && inCloud) await forget(name);
        worker?.schedule(true);
      },
      async removeMcp(name) {
        if (isHere(name)) await own.removeMcp?.(name);
        if (isInCloud(name)) await forget(name);
      },
      async setMcpEnabled(name, enabled) {
        if (isHere(name)) await own.setMcpEnabled?.(name, enabled);
        if (isInCloud(name)) await request(`${path}/mcp`, "PATCH", { name, enabled });
      },
      async removeSkill(skill) {
        if (skill.startsWith(cloudSkill)) await turnCloudSkill(skill, false);
        else await followed.removeSkill?.(skill);
      },
      async setSkillEnabled(skill, enabled) {
        if (skill.startsWith(cloudSkill)) await turnCloudSkill(skill, enabled);
        else await followed.setSkillEnabled?.(skill, enabled);
      },
    },
  };
}
