import { isZundraAgent } from "@zundra/protocol/engine-identity";
import {
  type ChatModel,
  defaultModelId,
  isAutomaticModel,
  resolveGeminiModel,
} from "@zundra/protocol/models";
import type { AgentModel } from "@zundra/protocol/records/agents";
import {
  type ChatAgent,
  chatAgentSchema,
  executionModeSchema,
  permissionSchema,
  scopeSchema,
} from "@zundra/protocol/records/choices";
import { type Effort, effortSchema } from "@zundra/protocol/schemas";
import { UserError } from "@zundra/protocol/user-error";

/** The models that the agents' makers offer to the user's own accounts. */
export interface AccountModels {
  /** Answers at once, from the last reading. */
  claude: () => readonly AgentModel[];
  codex: (refresh?: boolean) => Promise<readonly AgentModel[]>;
}

/** Whether a custom agent of that name can lead a chat. Our own engine alone knows them. */
export type CanLead = (customAgent: string) => boolean;

const codexEfforts: readonly Effort[] = effortSchema.options;
const claudeEfforts: readonly string[] = ["low", "medium", "high", "xhigh", "max"];

export interface ChosenModel {
  /** As it is stored. */
  id: string;
  gemini?: ChatModel;
  /** Those that can be chosen; none: any. */
  efforts: readonly string[];
  defaultEffort: Effort;
}

export function checkAgent(value: unknown): ChatAgent {
  const agent = chatAgentSchema.safeParse(value);
  if (!agent.success) throw new Error("Unsupported agent.");
  return agent.data;
}

export function checkCustomAgent(name: string, agent: ChatAgent, canLead: CanLead): void {
  if (!isZundraAgent(agent) || !canLead(name)) {
    throw new Error("Choose an enabled custom main agent.");
  }
}

export function checkPermission(value: unknown) {
  return accept(permissionSchema.safeParse(value), "error.permissionMode");
}

export function checkScope(value: unknown) {
  return accept(scopeSchema.safeParse(value), "error.scopeKind");
}

export function checkExecutionMode(value: unknown) {
  return accept(executionModeSchema.safeParse(value), "error.permissionMode");
}

export function checkEffort(value: unknown, { efforts }: ChosenModel): Effort {
  const isKnown = typeof value === "string" && (efforts.length === 0 || efforts.includes(value));
  if (!isKnown) throw new UserError("error.unsupportedEffort");
  return value as Effort;
}

function accept<Value>(result: { success: boolean; data?: Value | undefined }, refusal: string) {
  if (!result.success) throw new UserError(refusal);
  return result.data as Value;
}

export const defaultModelFor = (agent: ChatAgent): string =>
  agent === "codex" ? "" : defaultModelId;

/** The model of a new chat. An agent's own models need not be known yet. */
export function chooseFirstModel(agent: ChatAgent, model: string, own: AccountModels): ChosenModel {
  const gemini = resolveGeminiModel(model);
  if (gemini) return geminiChoice(gemini);
  if (agent === "codex") {
    if (!model.trim()) throw new Error("Choose a model from the Codex account catalog.");
    return { id: model, efforts: codexEfforts, defaultEffort: "medium" };
  }
  const known = agent === "claude" ? own.claude().find(({ id }) => id === model) : undefined;
  if (!known) throw new UserError("error.chooseModel");
  return ownChoice(model, known, claudeEfforts);
}

/** The model that a chat changes to: those of an account must be in its catalogue. */
export async function chooseModel(
  agent: ChatAgent,
  model: string,
  own: AccountModels,
): Promise<ChosenModel> {
  const gemini = resolveGeminiModel(model);
  if (gemini) return geminiChoice(gemini);
  if (agent === "codex") {
    const find = (list: readonly AgentModel[]) =>
      list.find((entry) => (entry.id ?? entry.model) === model);
    const known = find(await own.codex()) ?? find(await own.codex(true));
    if (known) return ownChoice(model, known, ["low", "medium", "high"]);
    throw new Error("This model is not available in the Codex account catalog.");
  }
  if (agent !== "claude") throw new UserError("error.unsupportedModel");
  const known = own.claude().find(({ id }) => id === model);
  if (!known) throw new Error("This model is not available in the Claude account catalog.");
  return ownChoice(model, known, claudeEfforts);
}

function geminiChoice(gemini: ChatModel): ChosenModel {
  const levels: readonly string[] = isAutomaticModel(gemini.id)
    ? ["low", "medium", "high", "xhigh"]
    : gemini.thinkingLevels;
  return {
    id: gemini.id,
    gemini,
    efforts: ["auto", ...levels],
    defaultEffort: gemini.defaultThinking,
  };
}

function ownChoice(id: string, known: AgentModel, usual: readonly string[]): ChosenModel {
  const listed = known.supportedReasoningEfforts?.map(({ reasoningEffort }) => reasoningEffort);
  const efforts = [...new Set(["auto", ...(listed?.length ? listed : usual)])];
  return { id, efforts, defaultEffort: "medium" };
}
