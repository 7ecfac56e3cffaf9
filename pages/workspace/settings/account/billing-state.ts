import type { BillingCatalog, CloudStorageStatus } from "@zundra/protocol/records/billing";
import type { WorkspaceController } from "../../store/workspace-controller.ts";

/** What is known of an account's plans and storage. What failed leaves the last that was known. */
export interface BillingState {
  owner: string;
  catalog?: BillingCatalog;
  storage?: CloudStorageStatus;
  catalogError: boolean;
  storageError: boolean;
}

interface Kept {
  state: BillingState;
  /** When it was read; 0 before. */
  at: number;
  /** The plan for which it was read. */
  plan: string;
  reading?: Promise<BillingState> | undefined;
}

/** In milliseconds. */
const freshFor = 30_000;

const keptStates = new WeakMap<WorkspaceController, Kept>();

export const knownBilling = (store: WorkspaceController): BillingState | undefined =>
  keptStates.get(store)?.state;

function keptFor(store: WorkspaceController, owner: string): Kept {
  const known = keptStates.get(store);
  if (known?.state.owner === owner) return known;
  const state = { owner, catalogError: false, storageError: false };
  const kept = { state, at: 0, plan: "" };
  keptStates.set(store, kept);
  return kept;
}

/** Reads both, once for all who ask at the same time. `plan`: what was read for another one is outdated. */
export async function loadBillingState(
  store: WorkspaceController,
  { owner, plan, isForced = false }: { owner: string; plan: string; isForced?: boolean },
): Promise<BillingState> {
  const kept = keptFor(store, owner);
  if (kept.reading) {
    if (kept.plan === plan) return kept.reading;
    const state = await kept.reading;
    const isCurrent = keptStates.get(store) === kept;
    return isCurrent ? loadBillingState(store, { owner, plan, isForced }) : state;
  }
  const { catalogError, storageError } = kept.state;
  const isKnown = kept.plan === plan && !catalogError && !storageError;
  if (!isForced && isKnown && Date.now() - kept.at < freshFor) return kept.state;
  kept.plan = plan;
  kept.reading = read(store, kept.state).then((state) => {
    Object.assign(kept, { state, at: Date.now(), reading: undefined });
    return state;
  });
  return kept.reading;
}

async function read({ api }: WorkspaceController, known: BillingState): Promise<BillingState> {
  const [catalog, storage] = await Promise.allSettled([
    api?.billing?.catalog?.(),
    api?.cloudStorage?.status?.(),
  ]);
  return {
    ...known,
    catalogError: catalog.status === "rejected",
    storageError: storage.status === "rejected",
    ...(catalog.status === "fulfilled" && catalog.value && { catalog: catalog.value }),
    ...(storage.status === "fulfilled" && storage.value && { storage: storage.value }),
  };
}
