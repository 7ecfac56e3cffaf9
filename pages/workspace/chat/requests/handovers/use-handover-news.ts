import { isChatActive } from "@zundra/protocol/chat-list";
import { useEffect } from "react";
import { useWorkspace } from "../../../store/workspace-context.tsx";

/** In milliseconds. */
const lookPause = 1800;

/**
 * Another device may hold the page that waits, or have answered for it. Only a chat that works, or waits already, is
 * looked at again and again.
 */
export function useHandoverNews(isWaiting: boolean): void {
  const { store, snapshot } = useWorkspace();
  const { selected, chat } = snapshot;
  const isWatched = isWaiting || (chat !== null && isChatActive(chat));
  const { browserHandovers, computerHandovers, chats } = store.api ?? {};
  useEffect(() => {
    if (selected === null || !(browserHandovers || computerHandovers)) return undefined;
    let isShown = true;
    const look = () => {
      const { handovers } = store;
      browserHandovers?.list(selected).then(
        ({ items }) => isShown && handovers.syncBrowserHandovers(items),
        () => undefined,
      );
      computerHandovers?.list(selected).then(
        ({ items }) => isShown && handovers.syncComputerHandovers(items),
        () => undefined,
      );
    };
    look();
    const timer = isWatched ? setInterval(look, lookPause) : undefined;
    const stopListening = chats?.onEvent?.(({ type }) => type === "workspace-changed" && look());
    return () => {
      isShown = false;
      clearInterval(timer);
      stopListening?.();
    };
  }, [store, selected, isWatched, browserHandovers, computerHandovers, chats]);
}
