import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { devicesUpdated } from "../settings/configuration.ts";
import { devicesOf } from "../settings/workspace-configuration.ts";

/** The devices of the account, and this page as one of them. */
export function devicesGroup(
  context: FacadeContext,
): Pick<WorkspaceApi, "devices" | "cloudDevices" | "liveVoice"> {
  const { deviceId, signedIn, account, request, configuration, emit, beforeSignOut } = context;
  const own = encodeURIComponent(deviceId);
  let cleanUp: (() => Promise<unknown>) | undefined;
  beforeSignOut(async () => {
    try {
      await cleanUp?.();
    } catch {
      context.unavailable("notifications", "Device notification cleanup will need to be retried.");
    }
  });
  return {
    devices: {
      list: async (force = false) => devicesOf(await configuration.read(force)),
      async remove(id) {
        const from = account();
        await request(`/v1/devices/${encodeURIComponent(id)}`, "DELETE");
        configuration.invalidate();
        await configuration.change(({ devices, ...kept }) => ({
          ...kept,
          devices: devices?.filter(({ deviceId: known }) => known !== id),
        }));
        // It is gone, whether or not the newest can be read now.
        const now = await configuration.read(true).catch(() => configuration.read());
        if (from.isCurrent()) emit(devicesUpdated(now));
      },
    },
    cloudDevices: {
      deviceId,
      presence: (presence) => signedIn()?.client.stream.reportPresence(presence),
      beforeSignOut(hook) {
        cleanUp = hook;
      },
      pushConfig: () => request(`/v1/devices/push-config?deviceId=${own}`),
      async register(registration) {
        const isOwn = registration.uid === account().uid && registration.deviceId === deviceId;
        if (!isOwn) throw new Error("Workspace identity changed");
        await request("/v1/devices/push-token", "POST", registration);
      },
      async remove() {
        await request(`/v1/devices/push-token/${own}`, "DELETE");
      },
    },
    liveVoice: {
      status: () => request("/v1/workspace/voice"),
      ticket: (chatId) => request("/v1/workspace/voice", "POST", chatId ? { chatId } : {}),
    },
  };
}
