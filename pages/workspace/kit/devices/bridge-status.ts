import type { PageApi } from "@zundra/protocol/page-api/types";
import type { BridgeStatus } from "@zundra/protocol/records/device-bridge";
import { useCallback, useEffect, useSyncExternalStore } from "react";

interface StoreWithBridge {
  readonly api?: { readonly localBridge?: Partial<PageApi["localBridge"]> } | undefined;
}

interface Known {
  status: BridgeStatus | undefined;
  listeners: Set<() => void>;
}

const knownByStore = new WeakMap<StoreWithBridge, Known>();

function knownOf(store: StoreWithBridge): Known {
  const known = knownByStore.get(store) ?? { status: undefined, listeners: new Set() };
  knownByStore.set(store, known);
  return known;
}

const identityOf = ({
  deviceId,
  machineKey,
  connected,
  deviceName,
  platform,
  mounts,
}: BridgeStatus) =>
  JSON.stringify([
    deviceId,
    machineKey,
    connected,
    deviceName,
    platform,
    mounts.map(({ workspaceId }) => workspaceId),
  ]);

export const cachedLocalBridgeStatus = (store: StoreWithBridge): BridgeStatus | undefined =>
  knownByStore.get(store)?.status;

/** Keeps a status; who listens is told only of one that says something else. */
export function storeBridgeStatus(store: StoreWithBridge, status: BridgeStatus): void {
  const known = knownOf(store);
  if (known.status && identityOf(known.status) === identityOf(status)) return;
  known.status = status;
  for (const listener of known.listeners) listener();
}

/** Asks how this device is connected. What is known stays where the question fails. */
export async function refreshLocalBridgeStatus(store: StoreWithBridge): Promise<void> {
  try {
    const status = await store.api?.localBridge?.status?.();
    if (status) storeBridgeStatus(store, status);
  } catch {
    // The next event asks again.
  }
}

/** How this device is connected to the account; another `key` asks again. */
export function useLocalBridgeStatus(
  store: StoreWithBridge,
  key?: string,
): BridgeStatus | undefined {
  const bridge = store.api?.localBridge;
  const subscribe = useCallback(
    (listener: () => void) => {
      const { listeners } = knownOf(store);
      listeners.add(listener);
      const stop = bridge?.onStatus?.(() => void refreshLocalBridgeStatus(store));
      return () => {
        listeners.delete(listener);
        stop?.();
      };
    },
    [store, bridge],
  );
  useEffect(() => {
    void refreshLocalBridgeStatus(store);
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each of them asks again
  }, [store, bridge, key]);
  return useSyncExternalStore(subscribe, () => cachedLocalBridgeStatus(store));
}
