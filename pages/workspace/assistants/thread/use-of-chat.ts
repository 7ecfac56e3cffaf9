import { useCallback, useState } from "react";

/** What is open beside a chat; in another one everything begins anew. `initial` is always the same object. */
export function useOfChat<State extends object>(
  chatId: string | undefined,
  initial: State,
): [State, (change: Partial<State>) => void] {
  const [held, hold] = useState({ chatId, state: initial });
  const change = useCallback(
    (patch: Partial<State>) =>
      hold((before) => ({
        chatId,
        state: { ...(before.chatId === chatId ? before.state : initial), ...patch },
      })),
    [chatId, initial],
  );
  return [held.chatId === chatId ? held.state : initial, change];
}
