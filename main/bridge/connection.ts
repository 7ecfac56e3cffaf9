import type { Clock } from "@zundra/system/clock";
import { BridgeLine, type BridgeMessage } from "./bridge-line.ts";
import { isUsefulAlone, type Offer } from "./capabilities.ts";
import { type BridgeContext, BridgeError, type LiveMount, type MountRecord } from "./context.ts";
import type { Mounts } from "./mounts.ts";
import {
  channelOf,
  describeMount,
  type DeviceIdentity,
  provisionChannel,
  provisionMount,
  servicePlatform,
} from "./provisioning.ts";
import type { MountRegistry } from "./registry.ts";

const retryMs = 2500;

export interface ConnectionOptions {
  context: BridgeContext;
  registry: MountRegistry;
  mounts: Mounts;
  origin: string;
  clock: Clock;
  /** Another device each time, for a program under development. */
  ephemeral: boolean;
  device: () => Promise<DeviceIdentity>;
  offer: () => Promise<Offer>;
  hear: (message: BridgeMessage, line: BridgeLine) => void;
  /** The service knows this device and its folders. */
  connected: () => void;
  /** It knows one more folder. */
  accepted: (mount: LiveMount) => void;
}

interface Registered {
  workspaceId: string;
  syncPolicy: string;
  nonce: string;
  mounts: readonly MountRecord[];
}

/** Keeps this device connected to the service, for as long as it has anything to offer. */
export class BridgeConnection {
  readonly #options: ConnectionOptions;
  #line: BridgeLine | undefined;
  #attempt: Promise<void> | undefined;
  #stopRetry: (() => void) | undefined;
  #hasChannel = false;
  /** Whether the service takes the folder's workspace for this device's own. Only then it hears more of it. */
  readonly #accepted = new WeakMap<LiveMount, boolean>();

  constructor(options: ConnectionOptions) {
    this.#options = options;
  }

  /** The line that has a lease. */
  get line(): BridgeLine | undefined {
    return this.#line?.leaseId === undefined ? undefined : this.#line;
  }

  /** Resolves once the device is registered, or has nothing to offer. A new folder is known to the service then. */
  async ensure(newMount?: LiveMount): Promise<void> {
    const { context, device } = this.#options;
    if (context.stopped.aborted) throw new BridgeError("offline");
    if (newMount) await this.#provision(newMount, await device());
    const hasBegun = this.#attempt !== undefined;
    if (!this.line) await this.#tryToConnect();
    // One that had begun earlier may have found nothing to offer yet.
    if (!this.line && hasBegun) await this.#tryToConnect();
    // It may have come after the device had described itself.
    if (!newMount) return;
    await this.tellMounts();
    if (this.line) this.#options.accepted(newMount);
  }

  /** The same in the background, until it succeeds. */
  ensureSoon(newMount?: LiveMount): void {
    this.#ensureAll(newMount).catch(() => this.retryLater());
  }

  async #ensureAll(newMount?: LiveMount): Promise<void> {
    await this.ensure(newMount);
    // Some may have come while nobody answered.
    for (const mount of Array.from(this.#options.context.mounts.values())) {
      if (!this.#accepted.has(mount)) await this.ensure(mount);
    }
  }

  retryLater(): void {
    const { context, clock } = this.#options;
    if (context.stopped.aborted || this.#stopRetry) return;
    this.#stopRetry = clock.after(retryMs, () => {
      this.#stopRetry = undefined;
      this.ensureSoon();
    });
  }

  /** Says anew what this device offers, once that has changed. */
  async refresh(): Promise<void> {
    try {
      await this.ensure();
      await this.tellMounts();
    } catch {
      this.retryLater();
    }
  }

  async tellMounts(): Promise<void> {
    if (!this.line) return;
    const { nativeAgents, ...offer } = await this.#options.offer();
    const { line } = this;
    line?.send({
      type: "bridge.mounts",
      deviceId: this.#options.context.deviceId,
      leaseId: line.leaseId,
      capabilities: offer.capabilities,
      subscriptionEmail: offer.subscriptionEmail ?? null,
      ...(nativeAgents && { nativeAgents }),
      mounts: this.#mounts.map(describeMount),
    });
  }

  close(): void {
    this.#stopRetry?.();
    this.#stopRetry = undefined;
    this.#line?.drop();
  }

  /** Whoever asks meanwhile waits for the same attempt. */
  #tryToConnect(): Promise<void> {
    this.#attempt ??= this.#connect().finally(() => {
      this.#attempt = undefined;
    });
    return this.#attempt;
  }

  async #connect(): Promise<void> {
    const { context, origin, clock, hear, connected } = this.#options;
    const { api, stopped, deviceId } = context;
    const device = await this.#options.device();
    const offer = await this.#options.offer();
    if (context.mounts.size === 0 && !isUsefulAlone(offer)) return;
    await this.#provisionAll(device);
    const mounts = this.#mounts;
    if (mounts.length === 0 && !isUsefulAlone(offer)) return;
    const [first] = mounts;
    if (!first && !this.#hasChannel) {
      await provisionChannel(api, device);
      this.#hasChannel = true;
    }
    const { ticket } = (await api("/v1/workspace/socket-ticket", "POST")) as { ticket: string };
    if (stopped.aborted) throw new BridgeError("offline");
    const workspaceId = first?.id ?? channelOf(deviceId);
    const syncPolicy = first?.policy ?? "sparse";
    const line = new BridgeLine({
      origin,
      ticket,
      deviceId,
      workspaceId,
      clock,
      hear,
      register: (nonce) =>
        this.#registration(device, offer, { workspaceId, syncPolicy, nonce, mounts }),
    });
    this.#line = line;
    line.ended.addEventListener("abort", () => {
      if (this.#line === line) this.#line = undefined;
      this.retryLater();
    });
    await line.registered;
    connected();
    // Disks come and go at any moment.
    const now = this.#mounts;
    const isSame = now.length === mounts.length && now.every((mount, at) => mount === mounts[at]);
    if (!isSame) await this.tellMounts();
  }

  /**
   * A workspace that the user has deleted elsewhere lets its folder go. One that belongs to another device by now
   * keeps none of the others from being reached.
   */
  async #provisionAll(device: DeviceIdentity): Promise<void> {
    const { context, mounts } = this.#options;
    for (const mount of Array.from(context.mounts.values())) {
      try {
        await this.#provision(mount, device);
      } catch (error) {
        const code = error instanceof BridgeError ? error.code : undefined;
        if (code === "workspace_deleted") await mounts.release(mount.record.id);
        else if (code !== "mount_identity_changed") throw error;
      }
    }
  }

  async #provision(mount: LiveMount, device: DeviceIdentity): Promise<void> {
    try {
      await provisionMount(this.#options.context.api, device, mount.record);
      this.#accepted.set(mount, true);
    } catch (error) {
      const isRefused = error instanceof BridgeError && error.code === "mount_identity_changed";
      if (isRefused) this.#accepted.set(mount, false);
      throw error;
    }
  }

  get #mounts(): MountRecord[] {
    return [...this.#options.context.mounts.values()]
      .filter((mount) => this.#accepted.get(mount))
      .map(({ record }) => record);
  }

  #registration(
    { deviceId, machineKey, info }: DeviceIdentity,
    { capabilities, subscriptionEmail, nativeAgents }: Offer,
    { workspaceId, syncPolicy, nonce, mounts }: Registered,
  ): BridgeMessage {
    const { context, registry, ephemeral } = this.#options;
    const { deviceName, appVersion, osVersion, hardware, hardwareModel } = info;
    const signed = [2, context.uid, deviceId, workspaceId, syncPolicy, nonce];
    return {
      type: "bridge.register",
      deviceId,
      machineKey,
      clientKind: "desktop",
      ...(ephemeral && { ephemeral }),
      workspaceId,
      bridgeApiVersion: 2,
      syncPolicy,
      deviceName,
      platform: servicePlatform(),
      appVersion,
      osVersion,
      hardware,
      hardwareModel,
      capabilities,
      subscriptionEmail,
      nativeAgents,
      mounts: mounts.map(describeMount),
      signature: registry.sign(JSON.stringify(signed)),
    };
  }
}
