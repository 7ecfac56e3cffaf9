import { useState } from "react";
import { keepUnchanged } from "../store/keep-unchanged.ts";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { composerState, type ComposerState } from "./composer-state.ts";

/** What is worked out of a snapshot, as the same object until something in it changes. */
export function useDerived<Value>(derive: (snapshot: WorkspaceSnapshot) => Value): Value {
  const [select] = useState(() => {
    let source: WorkspaceSnapshot | undefined;
    let known: Value;
    return (snapshot: WorkspaceSnapshot) => {
      if (snapshot !== source) known = keepUnchanged(known, derive(snapshot));
      source = snapshot;
      return known;
    };
  });
  return useWorkspaceValue(select);
}

export function useComposerState(): ComposerState {
  const { store } = useWorkspace();
  const canSchedule = Boolean(store.api?.schedules?.createText);
  return useDerived((snapshot) => composerState(snapshot, canSchedule));
}
