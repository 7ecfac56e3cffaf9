import { useEffect, useState } from "react";
import type { AccountDevice } from "../../store/workspace-api.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** The devices of the account, read again whenever the user comes back to the window. */
export function useAccountDevices(): readonly AccountDevice[] {
  const { list } = useWorkspace().store.api?.devices ?? {};
  const [devices, setDevices] = useState<readonly AccountDevice[]>([]);
  useEffect(() => {
    if (!list) return undefined;
    let isShown = true;
    const take = (next: readonly AccountDevice[]) => isShown && setDevices(next);
    // What was read last stays while the service doesn't answer.
    const look = () => void list().then(take, () => undefined);
    window.addEventListener("focus", look);
    look();
    return () => {
      isShown = false;
      window.removeEventListener("focus", look);
    };
  }, [list]);
  return devices;
}
