import { canonicalAgentId } from "@zundra/protocol/engine-identity";
import type { ChatAgent } from "@zundra/protocol/records/choices";
import { inBackground } from "../in-background.ts";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import { t } from "../texts.ts";
import type { Agents } from "../workbench/agents/agents.ts";
import { RuntimePreparationRequests } from "../workbench/provisioning/preparation-requests.ts";
import type { HandlersOf } from "./handlers.ts";

type Prepared = Awaited<ReturnType<Agents["preparation"]["prepare"]>>;
type Account = "codex" | "claude";

export interface AgentOperationsOptions {
  windows: OpenWindows;
  agents: Agents;
  openAddress: (address: string) => Promise<void>;
}

/** The agents on this computer: whether they can work, what they offer, and the user's accounts with them. */
export function agentOperations(
  options: AgentOperationsOptions,
): HandlersOf<"agents"> & HandlersOf<"account"> {
  const { windows, agents, openAddress } = options;
  const preparations = new RuntimePreparationRequests<Prepared>();
  const withdraw = (window: OpenWindow) => inBackground(preparations.close(window));
  windows.onClosed(withdraw);
  /** The sign-ins that go on in the browser, one an agent. */
  const signIns = new Map<Account, Promise<boolean>>();

  const connect = async (agent: Account) => {
    const { authUrl } = await agents.connectAccount(agent);
    if (new URL(authUrl).protocol !== "https:") throw new Error(t("error.insecureSignIn"));
    await openAddress(authUrl);
    return true;
  };

  return {
    "agents:status": () => agents.status(),
    "agents:models": async (_page, agent) => [...(await agents.modelsOf(agent))],
    "agents:prepare"({ window }, agent) {
      const id = canonicalAgentId(agent);
      return preparations.prepare(id, window, (signal) =>
        agents.preparation.prepare(id as ChatAgent, signal),
      );
    },
    "agents:cancel-preparation": ({ window }, agent) =>
      preparations.cancel(canonicalAgentId(agent), window),
    "account:connect"(_page, agent) {
      const id = agent ?? "codex";
      const signIn = signIns.get(id) ?? connect(id).finally(() => signIns.delete(id));
      signIns.set(id, signIn);
      return signIn;
    },
    "account:cancel": (_page, agent) => agents.cancelAccountConnection(agent ?? "codex"),
  };
}
