import { useState } from "react";
import { keepUnchanged } from "../../store/keep-unchanged.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import type { WorkspaceController } from "../../store/workspace-controller.ts";
import { composerState, type ComposerState } from "./composer-state.ts";

type Derive<Value> = (snapshot: WorkspaceSnapshot) => Value;

/** Works out something once for each snapshot, and gives the same object until something in it changes. */
function derived<Value>(derive: Derive<Value>): Derive<Value> {
  let source: WorkspaceSnapshot | undefined;
  let known: Value;
  return (snapshot) => {
    if (snapshot !== source) known = keepUnchanged(known, derive(snapshot));
    source = snapshot;
    return known;
  };
}

/** `derive` is the same function at each drawing. */
export const useDerived = <Value>(derive: Derive<Value>): Value =>
  useWorkspaceValue(useState(() => derived(derive))[0]);

const states = new WeakMap<WorkspaceController, Derive<ComposerState>>();

/** All parts of the composer share it: it is worked out once for each key. */
function stateOf(store: WorkspaceController): Derive<ComposerState> {
  const canSchedule = Boolean(store.api?.schedules?.createText);
  const state = states.get(store) ?? derived((snapshot) => composerState(snapshot, canSchedule));
  states.set(store, state);
  return state;
}

export const useComposerState = (): ComposerState =>
  useWorkspaceValue(stateOf(useWorkspace().store));
