import type { AgentStatus } from "@zundra/protocol/records/agents";
import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import { createDebouncedTask, type DebouncedTask } from "../debounced-task.ts";
import type { CloudAccount, ConfigurationDoor, FacadeContext } from "../facade-context.ts";
import { withDeviceAccounts, withDeviceStatus } from "./merge-configuration.ts";
import { reclaimFolders } from "./reclaim-folders.ts";
import {
  devicesOf,
  parseWorkspaceConfiguration,
  type WorkspaceConfiguration,
} from "./workspace-configuration.ts";

/** How long an answer counts as new, in milliseconds. */
const freshness = 15_000;
const cacheName = "bootstrap";

/** What the reader knows for one account. */
interface Reading {
  account: CloudAccount;
  refresher: DebouncedTask;
  /** Whatever is being asked, and what is being asked although there is something here. */
  any?: Promise<WorkspaceConfiguration> | undefined;
  forced?: Promise<WorkspaceConfiguration> | undefined;
  /** 0: nothing of this sign-in counts. */
  fetchedAt: number;
  isOutdated: boolean;
  /** The last that this device told. */
  agents?: readonly AgentStatus[];
}

type ReaderContext = Pick<
  FacadeContext,
  "host" | "onAccount" | "account" | "emit" | "synced" | "unavailable"
>;

/** Reads the settings, projects and devices of the account, and keeps the last answer for a time without one. */
export class Configuration implements ConfigurationDoor {
  readonly #context: ReaderContext;
  readonly #listeners: ((now: WorkspaceConfiguration, account: CloudAccount) => void)[] = [];
  readonly #offered = new Set<string>();
  #reading: Reading | undefined;
  /** Whatever was asked before it rose is outdated. */
  #generation = 0;
  #appearance: unknown;

  constructor(context: ReaderContext) {
    this.#context = context;
    context.onAccount((account) => this.#begin(account));
  }

  /** Is called with every configuration that comes into force. */
  onRead(listener: (now: WorkspaceConfiguration, account: CloudAccount) => void): void {
    this.#listeners.push(listener);
  }

  readonly read = async (force = false): Promise<WorkspaceConfiguration> => {
    const reading = this.#current;
    const { account } = reading;
    // Without a network, what is kept here is all there is.
    if (force || (reading.isOutdated && account.client.isOnline)) {
      reading.isOutdated = false;
      return this.#fetchNewest(reading);
    }
    if (reading.forced) return reading.forced;
    const kept = await this.kept(account);
    account.ensureCurrent();
    const isOld = account.client.isOnline && Date.now() - reading.fetchedAt >= freshness;
    if (!reading.any && (!kept || isOld)) {
      const asked = this.#fetch(reading);
      if (kept) void this.#tellWhenOther(reading, asked, kept);
    }
    if (!kept) return reading.any ?? this.#fetch(reading);
    this.take(kept, account);
    return kept;
  };

  /** The last answer, as far as this computer has one. */
  async kept(account: CloudAccount): Promise<WorkspaceConfiguration | undefined> {
    const cache = await account.client.cache;
    const stored = (await cache.metadata(cacheName)) as WorkspaceConfiguration | undefined;
    const isNew = this.#reading?.fetchedAt !== 0;
    return stored && (isNew ? stored : withDeviceStatus(stored, await this.#deviceStatus()));
  }

  readonly change = async (
    change: (kept: WorkspaceConfiguration) => WorkspaceConfiguration,
  ): Promise<void> => {
    const reading = this.#current;
    this.#generation += 1;
    reading.any = reading.forced = undefined;
    const cache = await reading.account.client.cache;
    const kept = (await cache.metadata(cacheName)) as WorkspaceConfiguration | undefined;
    reading.account.ensureCurrent();
    if (kept) await cache.putMetadata(cacheName, change(kept));
  };

  readonly invalidate = (): void => {
    this.#generation += 1;
    if (!this.#reading) return;
    Object.assign(this.#reading, {
      fetchedAt: 0,
      isOutdated: true,
      any: undefined,
      forced: undefined,
    });
  };

  readonly refresh = (when: "now" | "soon"): void =>
    this.#reading?.refresher.schedule(when === "now");

  /** The program's own frame and menus look like the pages. */
  #showAppearance({ settings }: WorkspaceConfiguration): void {
    const { appearance } = settings.preferences;
    const { host } = this.#context;
    if (typeof appearance !== "string" || !appearance || appearance === this.#appearance) return;
    this.#appearance = appearance;
    host.settings?.update?.({ appearance: appearance as "system" }).catch(() => undefined);
  }

  get #current(): Reading {
    this.#context.account();
    return this.#reading!;
  }

  #begin(account: CloudAccount): void {
    const { emit, synced, unavailable } = this.#context;
    const refresher = createDebouncedTask(
      async () => {
        await reading.any?.catch(() => undefined);
        const now = await this.read(true);
        if (!account.isCurrent()) return;
        emit(devicesUpdated(now));
        synced("settings");
      },
      {
        retryDelay: 5000,
        onError: () => unavailable("settings", "Could not read the workspace cache."),
      },
    );
    const reading: Reading = { account, refresher, fetchedAt: 0, isOutdated: false };
    this.#reading = reading;
    account.onEnd(() => {
      refresher.dispose();
      this.#reading = undefined;
      this.#appearance = undefined;
    });
  }

  #fetchNewest(reading: Reading): Promise<WorkspaceConfiguration> {
    if (reading.forced) return reading.forced;
    const asked = this.#fetch(reading);
    reading.forced = asked;
    const forget = () => {
      if (reading.forced === asked) reading.forced = undefined;
    };
    asked.then(forget, forget);
    return asked;
  }

  #fetch(reading: Reading): Promise<WorkspaceConfiguration> {
    const asked = this.#ask(reading);
    reading.any = asked;
    const forget = () => {
      if (reading.any === asked) reading.any = undefined;
    };
    asked.then(forget, forget);
    return asked;
  }

  async #ask(reading: Reading): Promise<WorkspaceConfiguration> {
    const { account } = reading;
    for (;;) {
      const generation = this.#generation;
      const { now, status } = await this.#askOnce(reading);
      account.ensureCurrent();
      // What was changed meanwhile isn't in the answer.
      if (generation !== this.#generation) continue;
      await (await account.client.cache).putMetadata(cacheName, now);
      account.ensureCurrent();
      reading.fetchedAt = Date.now();
      this.take(now, account);
      void this.#reclaim(now, status, account);
      return now;
    }
  }

  async #askOnce(reading: Reading) {
    const { client } = reading.account;
    const { googleAccount, agents, settings } = this.#context.host;
    const [answer, google, statuses, status, own] = await Promise.all([
      client.request("/v1/workspace/bootstrap"),
      googleAccount?.refresh?.().catch(() => ({ connected: false })),
      agents?.status?.().catch(unknown),
      this.#deviceStatus(),
      settings?.read?.().catch(unknown),
    ]);
    const kept = own?.preferences ?? (await this.kept(reading.account))?.settings.preferences ?? {};
    if (statuses) reading.agents = statuses;
    const merged = withDeviceAccounts(parseWorkspaceConfiguration(answer), {
      googleAccount,
      google,
      agents: reading.agents,
    });
    const now = withDeviceStatus(merged, status);
    // What nobody has stored with the account is as it is on this device.
    const preferences = { ...kept, ...now.settings.preferences };
    return { now: { ...now, settings: { ...now.settings, preferences } }, status };
  }

  #deviceStatus(): Promise<BridgeStatus | undefined> {
    const status = this.#context.host.localBridge?.status?.().catch(() => undefined);
    return status ?? Promise.resolve(undefined);
  }

  /** From now on this is how it is. */
  take(now: WorkspaceConfiguration, account: CloudAccount): void {
    this.#showAppearance(now);
    for (const listener of this.#listeners) listener(now, account);
  }

  /** Nobody waits for this answer: the page hears of it only where it is another one. */
  async #tellWhenOther(
    { account }: Reading,
    asked: Promise<WorkspaceConfiguration>,
    kept: WorkspaceConfiguration,
  ): Promise<void> {
    const generation = this.#generation;
    const now = await asked.catch(unknown);
    const isNews = now && account.isCurrent() && generation === this.#generation;
    if (!isNews || comparable(now) === comparable(kept)) return;
    this.#context.emit({ type: "workspace-settings" });
    this.#context.emit(devicesUpdated(now));
  }

  async #reclaim(
    now: WorkspaceConfiguration,
    status: BridgeStatus | undefined,
    account: CloudAccount,
  ): Promise<void> {
    const { localBridge } = this.#context.host;
    const options = { localBridge, status, offered: this.#offered, uid: account.uid };
    const isAny = await reclaimFolders(now, options);
    if (!isAny || !account.isCurrent() || !this.#reading) return;
    this.#reading.fetchedAt = 0;
    this.refresh("now");
  }
}

const unknown = () => undefined;

/** Times at which somebody was seen, or money counted, are no news. */
function comparable({ settings, devices, ...rest }: WorkspaceConfiguration): string {
  const { entitlements } = settings;
  return JSON.stringify({
    ...rest,
    settings: { ...settings, entitlements: entitlements && { ...entitlements, updatedAt: "" } },
    devices: devices?.map((device) => ({ ...device, lastSeenAt: undefined })),
  });
}

export const devicesUpdated = (now: WorkspaceConfiguration) => ({
  type: "devices-updated" as const,
  devices: devicesOf(now),
  projects: now.projects,
  settings: now.settings as never,
});
