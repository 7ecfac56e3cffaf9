import { useEffect, useState } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { type BillingState, knownBilling, loadBillingState } from "./billing-state.ts";

interface Billing {
  state: BillingState | undefined;
  retry: () => void;
}

/** Plans and storage of the account, read again whenever somebody comes back: maybe from paying. */
export function useBilling(): Billing {
  const { store, snapshot } = useWorkspace();
  const { user, entitlements } = snapshot.identity;
  const owner = user?.uid ?? "";
  const plan = `${entitlements?.planId ?? ""}:${entitlements?.subscriptionStatus ?? ""}`;
  const isOffered = Boolean(store.api?.billing ?? store.api?.cloudStorage);
  const [looks, setLooks] = useState(0);
  const [state, setState] = useState(() => knownBilling(store));

  useEffect(() => {
    if (!owner || !isOffered) return undefined;
    let isShown = true;
    void loadBillingState(store, { owner, plan, isForced: looks > 0 }).then(
      (read) => isShown && setState(read),
    );
    return () => {
      isShown = false;
    };
  }, [store, owner, plan, isOffered, looks]);

  const retry = () => setLooks((count) => count + 1);
  useEffect(() => {
    const look = () => setLooks((count) => count + 1);
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, []);
  return { state: state?.owner === owner ? state : undefined, retry };
}
