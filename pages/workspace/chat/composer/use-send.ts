import { useCallback } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { composerState } from "./composer-state.ts";

/** Does what the send button shows. */
export function useSend(): () => void {
  const { store } = useWorkspace();
  return useCallback(() => {
    const { action } = composerState(store.getSnapshot());
    const work = action === "stop" ? store.turns.stopCurrent() : store.sending.send();
    work.catch(store.notices.notifyError);
  }, [store]);
}
