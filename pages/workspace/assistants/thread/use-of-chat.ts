import { useCallback, useState } from "react";

/** What is open beside a chat. In the next one, and back in this one, everything begins with `initial`, a constant. */
export function useOfChat<State extends object>(
  chatId: string | undefined,
  initial: State,
): [State, (change: Partial<State>) => void] {
  const [held, hold] = useState({ chatId, state: initial });
  if (held.chatId !== chatId) hold({ chatId, state: initial });
  const change = useCallback(
    (patch: Partial<State>) =>
      hold((before) =>
        before.chatId === chatId ? { chatId, state: { ...before.state, ...patch } } : before,
      ),
    [chatId],
  );
  return [held.chatId === chatId ? held.state : initial, change];
}
