import type { ClientMessage } from "@zundra/protocol/session";
import type { ServiceTime } from "../transport/service-time.ts";

type Presence = Extract<ClientMessage, { type: "device.presence" }>["presence"];

export interface Device {
  deviceId: string;
  clientKind: "desktop" | "web" | "mobile";
  deviceName: string;
  platform: string;
  lastSeenAt: string;
  [more: string]: unknown;
}

interface DeviceWorld {
  time: ServiceTime;
  isOnline: (deviceId: string) => boolean;
  /** A device has come, gone or become another one. */
  changed: () => void;
}

/** An account's devices, by their bridges and their pages. */
export class Devices {
  readonly #rows = new Map<string, Device>();
  readonly #online = new Set<string>();
  readonly #world: DeviceWorld;

  constructor(world: DeviceWorld) {
    this.#world = world;
  }

  get rows(): (Device & { online: boolean })[] {
    const { isOnline } = this.#world;
    return [...this.#rows.values()].map((row) => ({ ...row, online: isOnline(row.deviceId) }));
  }

  get(deviceId: string): Device | undefined {
    return this.#rows.get(deviceId);
  }

  /** Somebody is at a page. */
  seen({ deviceId, platform, lastInteractionAt }: Presence): void {
    const isMobile = platform === "ios" || platform === "android";
    const lastActiveAt = lastInteractionAt && new Date(lastInteractionAt).toISOString();
    this.describe({
      clientKind: isMobile ? "mobile" : platform === "web" ? "web" : "desktop",
      deviceName: platform,
      ...this.#rows.get(deviceId),
      deviceId,
      platform,
      ...(lastActiveAt && { lastActiveAt }),
    });
  }

  describe(device: Pick<Device, "deviceId"> & Record<string, unknown>): void {
    const { deviceId } = device;
    const known = this.#rows.get(deviceId);
    this.#rows.set(deviceId, {
      ...known,
      ...device,
      lastSeenAt: this.#world.time.text(),
    } as Device);
    this.look(deviceId);
  }

  /** One of the device's connections has begun or ended. */
  look(deviceId: string): void {
    const isOnline = this.#world.isOnline(deviceId);
    if (isOnline === this.#online.has(deviceId)) return;
    if (isOnline) this.#online.add(deviceId);
    else this.#online.delete(deviceId);
    const row = this.#rows.get(deviceId);
    if (row) row.lastSeenAt = this.#world.time.text();
    this.#world.changed();
  }

  remove(deviceId: string): void {
    if (this.#rows.delete(deviceId)) this.#world.changed();
  }
}
