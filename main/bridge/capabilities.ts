import type { BridgeNativeAgents } from "@zundra/protocol/bridge";
import type { BridgeServices } from "./services.ts";

/** What this device tells the service that it can do. */
export interface Offer {
  capabilities: string[];
  subscriptionEmail?: string;
  nativeAgents?: BridgeNativeAgents;
}

const filesOnly = ["fs-bridge", "git", "local-preview", "attachment-transfer-v1"];

/** `services` are missing until the user has agreed to more than files. */
export async function computeOffer(services: BridgeServices | undefined): Promise<Offer> {
  if (!services) return { capabilities: filesOnly };
  const { localTurns, browser, computer, deviceHost, googleWorkspace, subscription } = services;
  const [hasEngine, email, nativeAgents] = await Promise.all([
    localTurns && services.hasEngine?.().catch(() => false),
    subscription?.email().catch(() => undefined),
    services.nativeAgents?.().catch(() => undefined),
  ]);
  const turns = ["turn-steering-v1", "peer-coordination-v1"];
  const capabilities = new Set([
    ...filesOnly,
    "exec",
    "project-task-preflight",
    ...(localTurns ? ["local-native-turn-v1", ...turns] : []),
    ...(hasEngine ? ["local-zundra-acp-v1"] : []),
    ...(browser ? ["browser-use"] : []),
    ...(computer ? ["computer-use"] : []),
    ...(deviceHost ? ["device-host-v1"] : []),
    ...(googleWorkspace ? ["google-workspace-v1"] : []),
    ...(email ? ["google-subscription-acp", "cloud-workspace-subscription", ...turns] : []),
  ]);
  return {
    capabilities: [...capabilities],
    ...(email && { subscriptionEmail: email }),
    ...(nativeAgents && { nativeAgents }),
  };
}

const withoutFolder: ReadonlySet<string> = new Set([
  "google-subscription-acp",
  "browser-use",
  "computer-use",
  "device-host-v1",
  "local-native-turn-v1",
]);

/** Whether the device is of use without any mounted folder. */
export const isUsefulAlone = ({ capabilities }: Offer): boolean =>
  capabilities.some((name) => withoutFolder.has(name));
