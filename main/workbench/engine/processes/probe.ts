import type { OwnedProcessRecord } from "../../../platform/win32-processes.ts";

/**
 * What the system knows of the engine's processes. An address and a key can be read by every program that the engine
 * starts, but none can pretend to be the process that holds a connection.
 */
export interface ProcessProbe {
  /** Tells a process apart from any later one with its number, and from another program in it; "" when it is gone. */
  identity(pid: number): Promise<string>;
  /** Whether the process runs this program. */
  runs(pid: number, binary: string): Promise<boolean>;
  /** The one process that the engine has started for its session. Fails when there is none, or several. */
  sessionWorker(root: OwnedProcessRecord, binary: string): Promise<OwnedProcessRecord>;
  /** Whether the process holds the other end of a connection to us. Never fails. */
  ownsConnection(
    ports: ConnectionPorts,
    owner: OwnedProcessRecord,
    signal: AbortSignal,
  ): Promise<boolean>;
  /** On which ports the process can be reached from this computer alone. Absent where the engine's service is left alone. */
  listeningPorts?(pid: number): Promise<number[]>;
}

/** The two ends of a connection on this computer. */
export interface ConnectionPorts {
  /** Of the program that called. */
  remote: number;
  /** Ours. */
  local: number;
}
