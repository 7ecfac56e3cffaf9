import { canonicalAgentId } from "@zundra/protocol/engine-identity";
import { inBackground } from "../in-background.ts";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import { RuntimePreparationRequests } from "../workbench/provisioning/preparation-requests.ts";
import type { Handlers } from "./handlers.ts";

interface Prepared {
  ready: true;
  version: string | null;
}

/** Makes an agent ready to work, downloading what it needs, until the signal fires. */
export type PrepareAgent = (agent: string, signal: AbortSignal) => Promise<Prepared>;

export function agentOperations(
  windows: OpenWindows,
  prepareAgent: PrepareAgent,
): Handlers<"agents:prepare" | "agents:cancel-preparation"> {
  const preparations = new RuntimePreparationRequests<Prepared>();
  const withdraw = (window: OpenWindow) => inBackground(preparations.close(window));
  windows.onClosed(withdraw);
  return {
    "agents:prepare"({ window }, agent) {
      const id = canonicalAgentId(agent);
      return preparations.prepare(id, window, (signal) => prepareAgent(id, signal));
    },
    "agents:cancel-preparation": ({ window }, agent) =>
      preparations.cancel(canonicalAgentId(agent), window),
  };
}
