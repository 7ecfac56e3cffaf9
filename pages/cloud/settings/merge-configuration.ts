import type { AgentStatus } from "@zundra/protocol/records/agents";
import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import type { GoogleAccountState } from "@zundra/protocol/records/google-account";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { googleBillingSchema } from "@zundra/protocol/records/choices";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type {
  CloudDevice,
  CloudSettings,
  WorkspaceConfiguration,
} from "./workspace-configuration.ts";

/** What only this device knows of its agents and of the Google account. */
export interface DeviceAccounts {
  googleAccount: WorkspaceApi["googleAccount"];
  google?: GoogleAccountState | undefined;
  agents?: readonly AgentStatus[] | undefined;
}

const usualOrder = googleBillingSchema.options;

/** The account's settings as they are at this device. */
export function withDeviceAccounts(
  configuration: WorkspaceConfiguration,
  { googleAccount, google, agents }: DeviceAccounts,
): WorkspaceConfiguration {
  const { settings } = configuration;
  const codex = agents?.find(({ id }) => id === "codex")?.signedIn;
  const merged: CloudSettings = {
    ...settings,
    ...(settings.agents && { agents: settings.agents.map((agent) => withOwn(agent, agents)) }),
    ...(codex !== undefined && {
      codexInferenceAvailable: codex,
      codexLoginAvailable: Boolean(settings.codexLoginAvailable) || codex,
    }),
  };
  if (!googleAccount) return { ...configuration, settings: merged };

  const isLocal = googleAccount.localSupported === true;
  const paired = !isLocal && settings.googleSubscription?.connected && settings.googleSubscription;
  const googleSubscription = (google?.connected && google) || paired || { connected: false };
  return {
    ...configuration,
    settings: {
      ...merged,
      googleSubscription,
      googleSubscriptionDevice: isLocal ? "local" : "paired",
      billingSource: payerOf({
        ...configuration,
        settings: { ...merged, googleSubscription },
      }),
    } as CloudSettings,
  };
}

/** The first of the user's sources that can pay. */
function payerOf({ settings, key }: WorkspaceConfiguration): CloudSettings["billingSource"] {
  const { preferences, googleSubscription, entitlements } = settings;
  const hasKey = key.hasKey && preferences.customKeyEnabled !== false;
  const hasCredits = entitlements?.status === "active" && (entitlements.credits?.balance ?? 0) > 0;
  const isOnline = googleSubscription?.online !== false || (!hasKey && !hasCredits);
  const pays: Record<string, boolean> = {
    "google-subscription": googleSubscription?.connected === true && isOnline,
    "google-api": hasKey,
    "zundra-credits": hasCredits,
  };
  const { geminiAccessOrder } = preferences;
  const order = Array.isArray(geminiAccessOrder) ? geminiAccessOrder : usualOrder;
  return usualOrder.find((source) => source === order.find((each) => pays[String(each)])) ?? null;
}

type CloudAgent = NonNullable<CloudSettings["agents"]>[number];

function withOwn(agent: CloudAgent, agents: readonly AgentStatus[] = []): CloudAgent {
  const own = agents.find(({ id }) => id === agent.id);
  if (!own) return agent;
  const { signedIn, version = null, installedSource = null, downloadBytes = 0 } = own;
  return {
    ...agent,
    ...(signedIn !== undefined && { signedIn: signedIn || agent.signedIn === true }),
    available: Boolean(agent.available) || own.available,
    ready: Boolean(agent.ready) || own.ready,
    nativeReady: own.ready,
    nativeInstalled: own.installed,
    nativeCanPrepare: own.canPrepare,
    nativeVersion: version,
    installedSource,
    downloadBytes,
    localDetail: own.detail,
    ...(signedIn && own.billing && { billing: own.billing }),
  } as CloudAgent;
}

/** This device knows better than the service what it serves. */
export function withDeviceStatus(
  configuration: WorkspaceConfiguration,
  status: BridgeStatus | undefined,
): WorkspaceConfiguration {
  const deviceId = status?.deviceId;
  if (!status || !deviceId) return configuration;
  const mounted = new Set(status.mounts.map(({ workspaceId }) => workspaceId));
  const { projects, devices } = configuration;
  const isHere = (device: CloudDevice) => device.deviceId === deviceId;
  const own = Object.fromEntries(
    (["deviceName", "platform", "appVersion", "osVersion", "hardware", "hardwareModel"] as const)
      .map((name) => [name, status[name]])
      .filter(([, value]) => value !== undefined),
  );
  return {
    ...configuration,
    projects: projects.map((project) => withHere(project, deviceId, mounted)),
    devices: devices?.map((device) =>
      isHere(device)
        ? {
            ...device,
            ...own,
            online: status.connected || mounted.size > 0 || device.online === true,
          }
        : device,
    ),
  };
}

function withHere(
  project: ProjectRecord,
  deviceId: string,
  mounted: ReadonlySet<string>,
): ProjectRecord {
  const { replicas = [], storageMode } = project;
  const isHere = (copy: (typeof replicas)[number]) =>
    copy.deviceId === deviceId || mounted.has(copy.workspaceId);
  if (!replicas.some((copy) => isHere(copy) && !copy.online)) return project;
  const copies = replicas.map((copy) => (isHere(copy) ? { ...copy, online: true } : copy));
  const isLocal =
    storageMode === "local" ||
    (!storageMode &&
      copies.some(({ syncPolicy }) => syncPolicy === "local" || syncPolicy === "bridge-only"));
  const available = !isLocal || copies.some(({ online }) => online);
  return { ...project, replicas: copies, available };
}
