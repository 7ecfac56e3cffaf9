import { type BridgeNativeAgents, bridgeNativeAgents } from "@zundra/protocol/bridge";
import type { AgentModel, AgentStatus } from "@zundra/protocol/records/agents";
import { type Clock, steadyClock } from "@zundra/system/clock";

const lifeMs = 30_000;
const mostModels = 128;
const longestName = 200;

export interface PublicAgentsOptions {
  status: () => Promise<AgentStatus[]>;
  models: (agent: "codex" | "claude") => Promise<readonly AgentModel[]>;
  /** What they can think with on the user's AI plan with Google. */
  subscriptionModels?: () => Promise<string[]>;
  clock?: Clock;
}

/** What the user's other devices hear of the agents on this one: who is signed in, and with which models. */
export class PublicAgents {
  readonly #options: PublicAgentsOptions;
  #known: { until: number; rows: Promise<BridgeNativeAgents> } | undefined;

  constructor(options: PublicAgentsOptions) {
    this.#options = options;
  }

  /** Everybody who asks within half a minute gets the same answer. */
  publicNativeAgents(): Promise<BridgeNativeAgents> {
    const { now } = this.#options.clock ?? steadyClock;
    if (this.#known && this.#known.until > now()) return this.#known.rows;
    const known = { until: now() + lifeMs, rows: this.#ask() };
    this.#known = known;
    known.rows.catch(() => {
      if (this.#known === known) this.#known = undefined;
    });
    return known.rows;
  }

  /** An account or an agent has changed. */
  forget(): void {
    this.#known = undefined;
  }

  async #ask(): Promise<BridgeNativeAgents> {
    const { status: readStatus, subscriptionModels } = this.#options;
    const [status, onPlan = []] = await Promise.all([readStatus(), subscriptionModels?.()]);
    const rows = await Promise.all(
      (["codex", "claude"] as const).map(async (agent) => {
        const row = status.find(({ id }) => id === agent);
        const [signedIn, ready] = [row?.signedIn === true, row?.ready === true];
        const models = signedIn && ready ? await this.#options.models(agent).catch(() => []) : [];
        return {
          agent,
          signedIn,
          ready,
          billing: billingOf(agent, row),
          ...(ready && onPlan.length > 0 && { subscriptionModels: onPlan }),
          models: models.slice(0, mostModels).flatMap(describe),
        };
      }),
    );
    return bridgeNativeAgents.parse(rows);
  }
}

function billingOf(agent: "codex" | "claude", row: AgentStatus | undefined) {
  if (agent === "codex") return "codex-account";
  return row?.billing === "Anthropic API" ? "anthropic-api" : "claude-account";
}

function describe(model: AgentModel) {
  const { displayName, defaultReasoningEffort, supportedReasoningEfforts } = model;
  const id = model.id ?? model.model;
  if (!id) return [];
  return [
    {
      id,
      displayName: (displayName ?? id).slice(0, longestName),
      ...(defaultReasoningEffort && { defaultReasoningEffort }),
      ...(supportedReasoningEfforts && {
        supportedReasoningEfforts: supportedReasoningEfforts.map(({ reasoningEffort }) => ({
          reasoningEffort,
        })),
      }),
    },
  ];
}
