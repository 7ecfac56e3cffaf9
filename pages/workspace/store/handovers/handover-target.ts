import type { BrowserHandover } from "@zundra/protocol/records/browser";
import type { WorkspaceApi } from "../workspace-api.ts";

/** Where the page is that waits: in a tab of this program, in the user's own browser, or on another device. */
export type HandoverTarget = "native" | "extension" | "remote";

export async function browserHandoverTarget(
  { browser, localBridge, browserExtension, cloudDevices }: WorkspaceApi,
  { deviceId }: Pick<BrowserHandover, "deviceId">,
): Promise<HandoverTarget> {
  const hasTabs = browser?.revealHandover !== undefined;
  // Without a line to other devices there is only this one.
  if (!deviceId) return hasTabs && !localBridge?.status ? "native" : "remote";
  const bridge = hasTabs ? await localBridge?.status?.() : undefined;
  if (bridge?.deviceId === deviceId) return "native";
  if (!browserExtension || cloudDevices?.deviceId !== deviceId) return "remote";
  const { paired, enabled, connected } = await browserExtension.status();
  return paired && enabled && connected ? "extension" : "remote";
}
