import { canonicalAgentId } from "@zundra/protocol/engine-identity";
import type { ChatAgent } from "@zundra/protocol/records/choices";
import { inBackground } from "../in-background.ts";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import type { Agents } from "../workbench/agents/agents.ts";
import { RuntimePreparationRequests } from "../workbench/provisioning/preparation-requests.ts";
import { type AccountAgent, AccountConnections } from "./account-connections.ts";
import type { HandlersOf } from "./handlers.ts";

type Prepared = Awaited<ReturnType<Agents["preparation"]["prepare"]>>;

export interface AgentOperationsOptions {
  windows: OpenWindows;
  agents: Agents;
  openAddress: (address: string) => Promise<void>;
  /** Tells when a sign-in to an agent's account has ended, however it went. */
  onSignInEnded: (listener: (agent: AccountAgent) => void) => void;
}

/** The agents on this computer: whether they can work, what they offer, and the user's accounts with them. */
export function agentOperations(
  options: AgentOperationsOptions,
): HandlersOf<"agents"> & HandlersOf<"account"> {
  const { windows, agents, openAddress, onSignInEnded } = options;
  const preparations = new RuntimePreparationRequests<Prepared>();
  windows.onClosed((window) => inBackground(preparations.close(window)));

  const prepare = (agent: string, window: OpenWindow) => {
    const id = canonicalAgentId(agent);
    return preparations.prepare(id, window, (signal) =>
      agents.preparation.prepare(id as ChatAgent, signal),
    );
  };
  const cancelPreparation = (agent: string, window: OpenWindow) =>
    preparations.cancel(canonicalAgentId(agent), window);
  const accounts = new AccountConnections({
    windows,
    agents,
    prepare,
    cancelPreparation,
    openAddress,
  });
  onSignInEnded((agent) => accounts.ended(agent));

  return {
    "agents:status": () => agents.status(),
    "agents:models": async (_page, agent) => [...(await agents.modelsOf(agent))],
    "agents:prepare": ({ window }, agent) => prepare(agent, window),
    "agents:cancel-preparation": ({ window }, agent) => cancelPreparation(agent, window),
    "account:connect": (page, agent) => accounts.connect(page, agent ?? "codex"),
    "account:cancel": ({ window }, agent) => accounts.cancel(window, agent ?? "codex"),
  };
}
