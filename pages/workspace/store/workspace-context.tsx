import { createContext, useContext, useMemo, useSyncExternalStore } from "react";
import type { ReactNode } from "react";
import { ChatOutlook } from "./chat-outlook.ts";
import type { Outlook } from "./chat-outlook.ts";
import { SnapshotReader } from "./snapshot-reader.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import type { WorkspaceController } from "./workspace-controller.ts";

const WorkspaceContext = createContext<Outlook | undefined>(undefined);

interface WorkspaceProviderProps {
  store: WorkspaceController;
  children?: ReactNode;
}

export function WorkspaceProvider({ store, children }: WorkspaceProviderProps) {
  const { getSnapshot, subscribe } = store;
  const outlook = useMemo(
    () => ({ store, getSnapshot, subscribe }),
    [store, getSnapshot, subscribe],
  );
  return <WorkspaceContext value={outlook}>{children}</WorkspaceContext>;
}

/** Around what belongs to a chat: when another one is opened, nothing in it is drawn again. */
export function WhileChatIsOpen({ chatId, children }: { chatId: string; children: ReactNode }) {
  const { store } = useOutlook();
  const outlook = useMemo(() => new ChatOutlook(store, chatId), [store, chatId]);
  return <WorkspaceContext value={outlook}>{children}</WorkspaceContext>;
}

function useOutlook(): Outlook {
  const outlook = useContext(WorkspaceContext);
  if (!outlook) throw new Error("WorkspaceProvider is missing");
  return outlook;
}

/**
 * The page's store, and what it shows. A component is drawn again only when a field changes that it
 * has read from the snapshot. That is for drawing: what happens later, in a handler or after an
 * `await`, asks `store.getSnapshot()`, which makes nobody wait for a field.
 */
export function useWorkspace(): { store: WorkspaceController; snapshot: WorkspaceSnapshot } {
  const { store, getSnapshot, subscribe } = useOutlook();
  const reader = useMemo(() => new SnapshotReader(getSnapshot), [getSnapshot]);
  const snapshot = useSyncExternalStore(subscribe, reader.getView);
  return { store, snapshot };
}

/**
 * One value out of the snapshot, for who needs only a part of a field that changes often:
 * `useWorkspaceValue(({ chat }) => chat?.id)`. It must be the same as long as nothing changed: a
 * plain value, or an object that stands in the snapshot, never one made on the way.
 */
export function useWorkspaceValue<Value>(select: (snapshot: WorkspaceSnapshot) => Value): Value {
  const { getSnapshot, subscribe } = useOutlook();
  return useSyncExternalStore(subscribe, () => select(getSnapshot()));
}
