import type { OwnedProcessRecord } from "../../../platform/win32-processes.ts";
import { linuxProbe } from "./linux-probe.ts";
import { macProbe } from "./mac-probe.ts";
import { windowsProbe } from "./windows-probe.ts";
import type { ProcessProbe } from "./probe.ts";

export type { OwnedProcessRecord };

/** Nothing on a system that tells nobody whose a connection is. */
export function systemProbe(platform = process.platform): ProcessProbe | undefined {
  const probes: Partial<Record<NodeJS.Platform, ProcessProbe>> = {
    linux: linuxProbe,
    darwin: macProbe(),
    win32: windowsProbe,
  };
  return probes[platform];
}
