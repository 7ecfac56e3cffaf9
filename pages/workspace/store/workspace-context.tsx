import { createContext, useContext, useState, useSyncExternalStore } from "react";
import type { ReactNode } from "react";
import type { WorkspaceController } from "./workspace-controller.ts";

const WorkspaceContext = createContext<WorkspaceController | undefined>(undefined);

interface WorkspaceProviderProps {
  store: WorkspaceController;
  children?: ReactNode;
}

export function WorkspaceProvider({ store, children }: WorkspaceProviderProps) {
  return <WorkspaceContext value={store}>{children}</WorkspaceContext>;
}

/**
 * The page's store, and what it shows. A component that never looks at the snapshot isn't drawn
 * again when that changes.
 */
export function useWorkspace() {
  const store = useContext(WorkspaceContext);
  if (!store) throw new Error("WorkspaceProvider is missing");

  const [reader] = useState(() => new SnapshotReader());
  const snapshot = useSyncExternalStore(reader.subscriptionTo(store), store.getSnapshot);
  return {
    store,
    get snapshot() {
      reader.isReading = true;
      return snapshot;
    },
  };
}

class SnapshotReader {
  isReading = false;
  #store: WorkspaceController | undefined;
  #subscribe = (_listener: () => void) => () => {};

  /** Always the same function for a store, so that the component subscribes once. */
  subscriptionTo(store: WorkspaceController) {
    if (store !== this.#store) {
      this.#store = store;
      this.#subscribe = (listener) =>
        store.subscribe(() => {
          if (this.isReading) listener();
        });
    }
    return this.#subscribe;
  }
}
