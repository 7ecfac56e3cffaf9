import { createContext, useContext, useMemo, useSyncExternalStore } from "react";
import type { ReactNode } from "react";
import { SnapshotReader } from "./snapshot-reader.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import type { WorkspaceController } from "./workspace-controller.ts";

const WorkspaceContext = createContext<WorkspaceController | undefined>(undefined);

interface WorkspaceProviderProps {
  store: WorkspaceController;
  children?: ReactNode;
}

export function WorkspaceProvider({ store, children }: WorkspaceProviderProps) {
  return <WorkspaceContext value={store}>{children}</WorkspaceContext>;
}

function useStore(): WorkspaceController {
  const store = useContext(WorkspaceContext);
  if (!store) throw new Error("WorkspaceProvider is missing");
  return store;
}

/**
 * The page's store, and what it shows. A component is drawn again only when a field changes that it
 * has read from the snapshot. That is for drawing: what happens later, in a handler or after an
 * `await`, asks `store.getSnapshot()`, which makes nobody wait for a field.
 */
export function useWorkspace(): { store: WorkspaceController; snapshot: WorkspaceSnapshot } {
  const store = useStore();
  const reader = useMemo(() => new SnapshotReader(store.getSnapshot), [store]);
  const snapshot = useSyncExternalStore(store.subscribe, reader.getView);
  return { store, snapshot };
}

/**
 * One value out of the snapshot, for who needs only a part of a field that changes often:
 * `useWorkspaceValue(({ chat }) => chat?.id)`. It must be the same as long as nothing changed: a
 * plain value, or an object that stands in the snapshot, never one made on the way.
 */
export function useWorkspaceValue<Value>(select: (snapshot: WorkspaceSnapshot) => Value): Value {
  const store = useStore();
  return useSyncExternalStore(store.subscribe, () => select(store.getSnapshot()));
}
