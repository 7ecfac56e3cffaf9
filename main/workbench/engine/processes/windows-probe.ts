import {
  win32CliOwnsSocket,
  win32DirectWorker,
  win32ProcessIdentity,
} from "../../../platform/win32-processes.ts";
import type { ProcessProbe } from "./probe.ts";

export const windowsProbe: ProcessProbe = {
  identity: async (pid) => win32ProcessIdentity(pid),
  runs: async (pid, binary) =>
    win32ProcessIdentity(pid).toLowerCase().endsWith(`|${binary.toLowerCase()}`),
  sessionWorker: async (root, binary) => win32DirectWorker(root, binary),
  ownsConnection: ({ remote, local }, owner, signal) =>
    win32CliOwnsSocket(remote, local, owner, signal),
};
