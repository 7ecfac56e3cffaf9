import type {
  AgentAppState,
  AgentUpdateInfo,
  AgentUpdateOperation,
} from "@zundra/protocol/records/updates";
import { useCallback, useEffect, useState } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";

export interface AgentUpdates {
  /** Nothing until the first answer. */
  rows: readonly AgentUpdateInfo[] | undefined;
  /** The latest update of each target. */
  operations: ReadonlyMap<string, AgentUpdateOperation>;
  /** Which desktop apps are open; nothing is known of others. */
  openApps: ReadonlyMap<string, boolean>;
  isChecking: boolean;
  hasFailed: boolean;
  check: () => void;
}

const latestOfEach = (operations: readonly AgentUpdateOperation[]) =>
  new Map(operations.map((operation) => [operation.target, operation]));

/** Where the state of an app can't be told, it is left out. */
const openAmong = (apps: readonly AgentAppState[]) =>
  new Map(
    apps.flatMap(({ target, running }) => (running === null ? [] : [[target, running] as const])),
  );

/** What is installed of each agent, and how updates go, as long as the page is open. */
export function useAgentUpdates(): AgentUpdates {
  const { store } = useWorkspace();
  const { agentUpdates, agentApps } = store.api ?? {};
  const [rows, setRows] = useState<readonly AgentUpdateInfo[]>();
  const [operations, setOperations] = useState<AgentUpdates["operations"]>(new Map());
  const [openApps, setOpenApps] = useState<AgentUpdates["openApps"]>(new Map());
  const [isChecking, setIsChecking] = useState(true);
  const [hasFailed, setHasFailed] = useState(false);

  const read = useCallback(() => {
    void agentUpdates
      ?.list?.()
      .then(setRows, () => setHasFailed(true))
      .finally(() => setIsChecking(false));
    void agentApps?.list?.().then(
      (apps) => setOpenApps(openAmong(apps)),
      () => undefined,
    );
  }, [agentUpdates, agentApps]);
  const check = () => {
    setIsChecking(true);
    setHasFailed(false);
    read();
  };

  useEffect(() => {
    read();
    void agentUpdates?.status?.(null).then(
      (all) => Array.isArray(all) && setOperations(latestOfEach(all)),
      () => undefined,
    );
    return agentUpdates?.onProgress?.((operation) => {
      setOperations((known) => new Map(known).set(operation.target, operation));
      if (!operation.complete) return;
      void agentUpdates.check?.(operation.target).then(
        (row) => setRows((all) => all?.map((other) => (other.id === row.id ? row : other))),
        () => undefined,
      );
    });
  }, [read, agentUpdates]);

  return { rows, operations, openApps, isChecking, hasFailed, check };
}
