import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import {
  type DeviceRow,
  readCachedDevices,
  saveDeviceCache,
} from "../../facts/devices/device-rows.ts";
import { refreshLocalBridgeStatus } from "../../kit/devices/bridge-status.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** In milliseconds. */
const refreshPause = 15_000;
const eventPause = 500;

interface Known {
  rows: readonly DeviceRow[];
  phase: "loading" | "ready" | "error";
}

/** The account's devices as long as somebody looks at them, with what was known of them before. */
export function useDevices(): Known {
  const { store, snapshot } = useWorkspace();
  const { devices, identity } = snapshot;
  const owner = identity.user?.uid ?? "local";
  const rows = useMemo(() => readCachedDevices(owner, devices), [owner, devices]);
  const [hasFailed, setFailed] = useState(false);
  const isRefreshing = useRef(false);

  useEffect(() => {
    if (devices) saveDeviceCache(owner, rows);
  }, [owner, devices, rows]);

  const refresh = useCallback(async () => {
    if (isRefreshing.current || document.hidden) return;
    isRefreshing.current = true;
    void refreshLocalBridgeStatus(store);
    try {
      await store.devices.refreshDevices(true);
      setFailed(false);
    } catch {
      setFailed(true);
    }
    isRefreshing.current = false;
  }, [store]);

  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    const look = () => void refresh();
    const timer = setInterval(look, refreshPause);
    // Its own connection is news for the others, too; several changes come together.
    let soon: ReturnType<typeof setTimeout> | undefined;
    const unfollow = store.api?.localBridge?.onStatus?.(() => {
      clearTimeout(soon);
      soon = setTimeout(look, eventPause);
    });
    window.addEventListener("focus", look, { signal });
    window.addEventListener("online", look, { signal });
    document.addEventListener("visibilitychange", look, { signal });
    look();
    return () => {
      clearInterval(timer);
      clearTimeout(soon);
      unfollow?.();
      listening.abort();
    };
  }, [store, refresh]);

  if (hasFailed) return { rows, phase: "error" };
  return { rows, phase: devices ? "ready" : "loading" };
}
