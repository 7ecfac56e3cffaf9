import type { BrowserHandover } from "@zundra/protocol/records/browser";
import type { WorkspaceApi } from "../workspace-api.ts";

/** Where the page is that waits: in a tab of this program, in the user's own browser, or on another device. */
export type HandoverTarget = "native" | "extension" | "remote";

/** Without a line to other devices there is only this one. */
export async function isThisComputer(
  { localBridge }: Pick<WorkspaceApi, "localBridge">,
  deviceId: string | undefined,
): Promise<boolean> {
  if (!localBridge?.status) return deviceId === undefined;
  return deviceId !== undefined && (await localBridge.status()).deviceId === deviceId;
}

export async function browserHandoverTarget(
  api: WorkspaceApi,
  { deviceId }: Pick<BrowserHandover, "deviceId">,
): Promise<HandoverTarget> {
  const { browser, browserExtension, cloudDevices } = api;
  if (browser?.revealHandover && (await isThisComputer(api, deviceId))) return "native";
  if (!deviceId || !browserExtension || cloudDevices?.deviceId !== deviceId) return "remote";
  const { paired, enabled, connected } = await browserExtension.status();
  return paired && enabled && connected ? "extension" : "remote";
}
