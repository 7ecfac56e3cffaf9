import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { parseToolCall } from "../../../facts/tools/tool-call.ts";
import { isOfflineCode } from "../../../store/sending/waking.ts";

/** The device that a turn needed, and that was away. */
export interface NeededDevice {
  deviceId?: string;
  deviceName?: string;
  lastSeenAt?: string;
  /** What the tool wanted to open there. */
  url?: string;
  requiredCapability?: string;
}

const deviceTools =
  /^(?:browser_|computer_|device_|inspect_or_act_on_project|queue_device_wake_task)/;

function capabilityOf(tool: string): string {
  if (tool.startsWith("computer_")) return "computer-use";
  return tool.startsWith("browser_") ? "browser-use" : "device-host-v1";
}

const withInner = (items: readonly TurnItem[]): TurnItem[] =>
  items.flatMap((item) => [item, ...withInner(item.items ?? [])]);

/** What kept a turn from its work: a device that is away, or that there is none. */
export function neededDevice({ items, error }: Pick<TurnRecord, "items" | "error">): {
  device: NeededDevice | undefined;
  hasNone: boolean;
} {
  let device: NeededDevice | undefined;
  let hasNone = false;
  for (const item of withInner(items)) {
    const { rawName } = parseToolCall(item);
    if (!deviceTools.test(rawName)) continue;
    const answer = isRecord(item.result) ? (item.result.structuredContent ?? item.result) : {};
    const result = item.mediaResult ?? answer;
    if (!isRecord(result)) continue;
    if (result.status === "no_desktop_registered") hasNone = true;
    if (result.status === "device_offline") {
      device = { ...(result as NeededDevice), requiredCapability: capabilityOf(rawName) };
    }
  }
  return { device: device ?? (isOfflineCode(error) ? {} : undefined), hasNone };
}
