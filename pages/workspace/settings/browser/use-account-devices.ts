import { useEffect, useState } from "react";
import type { AccountDevice } from "../../store/workspace-api.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** The devices of the account, read again whenever the user comes back to the window. */
export function useAccountDevices(): readonly AccountDevice[] {
  const { devices: api } = useWorkspace().store.api ?? {};
  const [devices, setDevices] = useState<readonly AccountDevice[]>([]);
  useEffect(() => {
    if (!api) return undefined;
    let isShown = true;
    const take = (next: readonly AccountDevice[]) => isShown && setDevices(next);
    // What was read last stays while the service doesn't answer.
    const look = () => void api.list().then(take, () => undefined);
    window.addEventListener("focus", look);
    look();
    return () => {
      isShown = false;
      window.removeEventListener("focus", look);
    };
  }, [api]);
  return devices;
}
