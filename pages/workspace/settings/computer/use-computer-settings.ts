import { DEFAULT_COMPUTER_BLOCKED_APPS } from "@zundra/protocol/computer-tools";
import type { ComputerApp, ComputerStatus } from "@zundra/protocol/records/computer";
import type { Preferences } from "@zundra/protocol/records/preferences";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import {
  cachedApps,
  cachedStatus,
  type ComputerApi,
  folded,
  keepApps,
  keepStatus,
  sameBlockedApp,
} from "./computer-apps.ts";

export type Permission = "accessibility" | "screenRecording";

const longestName = 120;

/** What agents may do with other applications, and how the user changes it. */
export function useComputerSettings(api: ComputerApi) {
  const { t } = useTranslation();
  const { store, snapshot } = useWorkspace();
  const [status, setStatus] = useState(() => cachedStatus(api));
  const [apps, setApps] = useState(() => cachedApps(api) ?? []);
  const [isReading, setReading] = useState(false);
  const [areAppsRead, setAppsRead] = useState(true);
  const [asked, setAsked] = useState<Permission>();
  const [error, setError] = useState("");
  const isShown = useRef(true);

  const showStatus = (next: ComputerStatus) => {
    keepStatus(api, next);
    if (isShown.current) setStatus(next);
  };
  const fail = (key: string) => {
    if (isShown.current) setError(t(key));
  };
  const readStatus = async () => {
    setError("");
    setReading(!cachedStatus(api));
    try {
      const next = await api.status?.();
      if (next) showStatus(next);
    } catch {
      fail("computer.statusFailed");
    }
    if (isShown.current) setReading(false);
  };
  const readApps = async () => {
    setAppsRead(false);
    // Names can be typed all the same.
    const next = await api.listApps?.().catch(() => undefined);
    if (next) keepApps(api, next);
    if (!isShown.current) return;
    if (next) setApps(next);
    setAppsRead(true);
  };
  const read = useRef({ readStatus, readApps });
  useEffect(() => {
    isShown.current = true;
    const { current } = read;
    const look = () => void current.readStatus();
    look();
    void current.readApps();
    window.addEventListener("focus", look);
    return () => {
      isShown.current = false;
      window.removeEventListener("focus", look);
    };
  }, []);

  const change = async (patch: Partial<Preferences>) => {
    setError("");
    try {
      await store.settings.updatePreferences(patch);
      await readStatus();
    } catch {
      fail("computer.settingsFailed");
    }
  };
  const { preferences } = snapshot.settings;
  const blocked =
    preferences.computerUseBlockedApps ?? status?.blockedApps ?? DEFAULT_COMPUTER_BLOCKED_APPS;

  const block = ({ name: given, ...app }: ComputerApp) => {
    const name = given.trim().slice(0, longestName);
    if (!name) return;
    if (app.iconDataUrl && !apps.some((known) => folded(known.name) === folded(name))) {
      setApps(keepApps(api, [...apps, { ...app, name }]));
    }
    if (blocked.some((other) => sameBlockedApp(name, other))) return;
    void change({ computerUseBlockedApps: [...blocked, name] });
  };
  return {
    status,
    apps,
    blocked,
    isEnabled: preferences.computerUseEnabled ?? status?.enabled ?? true,
    isReading,
    areAppsRead,
    asked,
    error,
    readStatus,
    readApps,
    enable: (computerUseEnabled: boolean) => void change({ computerUseEnabled }),
    block,
    unblock: (name: string) =>
      void change({ computerUseBlockedApps: blocked.filter((other) => other !== name) }),
    reset: () => void change({ computerUseBlockedApps: [...DEFAULT_COMPUTER_BLOCKED_APPS] }),
    /** The system has a chooser of its own. */
    pick: async () => {
      try {
        const app = await api.pickApp?.();
        if (app) block(app);
      } catch {
        fail("computer.settingsFailed");
      }
    },
    request: async (kind: Permission) => {
      if (asked) return;
      setAsked(kind);
      setError("");
      try {
        const next = await api.requestPermission?.(kind);
        if (next) showStatus(next);
      } catch {
        fail("computer.settingsFailed");
      }
      if (isShown.current) setAsked(undefined);
    },
  };
}

export type ComputerSettingsView = ReturnType<typeof useComputerSettings>;
