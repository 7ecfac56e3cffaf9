import { useState } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";

export interface Purchase {
  isBusy: boolean;
  hasFailed: boolean;
  buy: (sku: string) => Promise<void>;
  /** Opens the page on which to change what was bought. */
  manage: () => Promise<void>;
  forget: () => void;
}

/** Opens the pages on which one pays. What somebody else has begun counts no more. */
export function usePurchase(): Purchase {
  const { store, snapshot } = useWorkspace();
  const uid = snapshot.identity.user?.uid;
  const [state, setState] = useState<{ uid: string | undefined; phase: "busy" | "failed" }>();
  const phase = state?.uid === uid ? state?.phase : undefined;

  const run = async (open: (() => Promise<void>) | undefined) => {
    if (!open || phase === "busy") return;
    const own = { uid, phase: "busy" } as const;
    setState(own);
    const end = (next?: { uid: string | undefined; phase: "failed" }) =>
      setState((now) => (now === own ? next : now));
    try {
      await open();
      end();
    } catch {
      end({ uid, phase: "failed" });
    }
  };
  const { billing } = store.api ?? {};
  return {
    isBusy: phase === "busy",
    hasFailed: phase === "failed",
    buy: (sku) => run(billing?.checkout && (() => billing.checkout!(sku))),
    manage: () => run(billing?.portal),
    forget: () => setState((now) => (now?.phase === "failed" ? undefined : now)),
  };
}
