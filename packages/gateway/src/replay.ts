type Listener = () => void;

const listeners = new Set<Listener>();
let replayState: unknown = { version: 1 };

/** What the local gateways must remember from one call to the next, as plain JSON. */
export const snapshotReplayState = (): unknown => replayState;

/** Takes up what an earlier run remembered. */
export function restoreReplayState(saved: unknown): void {
  replayState = saved;
}

/** The gateways have something new to remember. */
export function changeReplayState(next: unknown): void {
  replayState = next;
  for (const listener of listeners) listener();
}

export function onReplayStateChanged(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
