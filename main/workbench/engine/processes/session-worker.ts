import { isAbsolute } from "node:path";
import type { OwnedProcessRecord } from "../../../platform/win32-processes.ts";
import type { ProcessProbe } from "./probe.ts";

/** How the engine starts the process that works for a session. */
export const workerArguments = ["acp", "--worker"] as const;

/** Takes the only candidate for the root's worker, and makes sure that neither has been exchanged meanwhile. */
export async function theOnlyWorker(
  { identity }: Pick<ProcessProbe, "identity">,
  root: OwnedProcessRecord,
  binary: string,
  candidates: () => Promise<readonly number[]>,
): Promise<OwnedProcessRecord> {
  const isOurs = root.alive() && (await identity(root.pid)) === root.identity;
  if (!isOurs || !isAbsolute(binary)) throw new Error("Zundra lost its owning ACP process.");
  const [pid, ...others] = await candidates();
  if (pid === undefined || others.length > 0) {
    throw new Error("Zundra could not verify a unique ACP session worker.");
  }
  const workerIdentity = await identity(pid);
  if (!workerIdentity || !root.alive()) throw new Error("Zundra's ACP session worker exited.");
  return { pid, identity: workerIdentity, alive: () => root.alive() };
}
