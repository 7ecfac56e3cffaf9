import type { GoogleAccountState } from "@zundra/protocol/records/google-account";
import { useEffect, useState } from "react";
import { useAction } from "../../../kit/use-action.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { forgetGoogleUsage } from "./google-usage.ts";

/** With a cloud workspace the plan may be that of another computer of the user's. */
export interface ShownSubscription extends Partial<GoogleAccountState> {
  online?: boolean;
}

/** The device whose plan pays for the cloud's work. */
interface PayingDevice {
  connected?: boolean;
  deviceId?: string;
}

export interface SetupProgress {
  phase: string;
  downloadedBytes?: number | undefined;
  totalBytes?: number | undefined;
  percent?: number | undefined;
}

interface PairCode {
  code: string;
  expiresAt: number;
}

const pairingPause = 3000;

/** What is known of the Google account whose plan can pay, and how far a sign-in has come. */
export function useGoogleAccount() {
  const { store, snapshot } = useWorkspace();
  const group = store.api?.googleAccount;
  const subscription: ShownSubscription = snapshot.settings.googleSubscription ?? {};
  const { connected = false, online, email, signingIn } = subscription;
  const [isConnecting, setConnecting] = useState(false);
  const { isRunning: isBusy, error, run, forgetError } = useAction();
  const [progress, setProgress] = useState<SetupProgress>();
  const [pairCode, setPairCode] = useState<PairCode>();
  const [payingDevice, setPayingDevice] = useState<PayingDevice>();

  useEffect(
    () =>
      group?.onSetupProgress?.((told) => {
        const isShown = ["downloading", "preparing", "signing-in"].includes(told.phase);
        setProgress(isShown ? told : undefined);
      }),
    [group],
  );
  const account = `${connected}:${email ?? ""}`;
  const [shownAccount, setShownAccount] = useState(account);
  if (account !== shownAccount) {
    setShownAccount(account);
    forgetError();
    if (connected) setPairCode(undefined);
  }

  useEffect(() => {
    if (!connected || !group?.useThisDevice) return undefined;
    let isShown = true;
    const look = async () => {
      const state = await group.refresh?.().catch(() => undefined);
      const told = state as { subscriptionDevice?: PayingDevice } | undefined;
      if (isShown) setPayingDevice(told?.subscriptionDevice);
    };
    void look();
    return () => {
      isShown = false;
    };
  }, [group, connected]);

  const apply = (googleSubscription: GoogleAccountState) =>
    store.settings.applyGoogleSubscription({ googleSubscription });
  const refreshSettings = () => store.settings.refreshSettings().catch(() => undefined);

  useEffect(() => {
    if (!pairCode) return undefined;
    const look = async () => {
      if (pairCode.expiresAt <= Date.now()) {
        setPairCode(undefined);
        return;
      }
      const state = await group?.refresh?.().catch(() => undefined);
      if (!state?.connected) return;
      setPairCode(undefined);
      store.settings.applyGoogleSubscription({ googleSubscription: state });
    };
    const timer = setInterval(() => void look(), pairingPause);
    return () => clearInterval(timer);
  }, [pairCode, group, store]);

  const connect = () =>
    run(async () => {
      setConnecting(true);
      try {
        const answer = await group?.connect?.();
        if (!answer || answer.cancelled) return;
        const { pairCode: code, expiresAt } = answer as { pairCode?: string; expiresAt?: unknown };
        if (code) {
          setPairCode({ code, expiresAt: new Date(expiresAt as string | number).getTime() });
          return;
        }
        apply(answer);
        if (!answer.connected) await refreshSettings();
      } finally {
        setConnecting(false);
        setProgress(undefined);
      }
    });

  const cancel = async () => {
    forgetError();
    setProgress(undefined);
    setConnecting(false);
    setPairCode(undefined);
    try {
      await group?.cancel?.();
      await store.settings.refreshSettings();
    } catch (failure) {
      store.notices.notifyError(failure);
    }
  };

  const disconnect = () =>
    run(async () => {
      forgetGoogleUsage();
      const state = await group?.disconnect?.();
      if (state) apply(state);
      if (state?.connected !== false) await refreshSettings();
    });

  const switchDevice = () =>
    run(async () => {
      // oxlint-disable-next-line react/hooks -- it only has a name like a hook
      await group?.useThisDevice?.();
      setPayingDevice(undefined);
      await store.settings.refreshSettings();
    });

  const isUsable = connected && online !== false;
  const ownId = store.api?.cloudDevices?.deviceId;
  const { connected: isPaired, deviceId } = payingDevice ?? {};
  return {
    group,
    subscription,
    isUsable,
    isOffline: connected && online === false,
    /** The pages run without the program, or the engine of this system can't hold an account. */
    isElsewhere: group?.nativeDevice === false,
    isConnecting: !connected && (isConnecting || signingIn === true),
    isBusy,
    error,
    progress: connected ? undefined : progress,
    pairCode,
    canSwitchDevice:
      isUsable && Boolean(group?.useThisDevice && isPaired && deviceId && deviceId !== ownId),
    connect,
    cancel,
    disconnect,
    switchDevice,
  };
}

export type GoogleAccount = ReturnType<typeof useGoogleAccount>;
