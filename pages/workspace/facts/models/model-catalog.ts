import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { defaultModelId, fastModelId, modelCatalog } from "@zundra/protocol/models";
import { permissionSchema } from "@zundra/protocol/records/choices";
import type { ChatPermission } from "@zundra/protocol/records/choices";
import { effortSchema } from "@zundra/protocol/schemas";
import type { Effort } from "@zundra/protocol/schemas";
import { isRecord } from "@zundra/protocol/values";
import { agentTransport } from "./gemini-access.ts";
import type { AccessSnapshot } from "./gemini-access.ts";

type Optional<Value> = Value | null | undefined;

/** A model as the settings, an agent or our catalogue tell of it, each with words of its own. */
export interface ModelRecord {
  id?: Optional<string>;
  model?: Optional<string>;
  displayName?: Optional<string>;
  name?: Optional<string>;
  description?: Optional<string>;
  efforts?: unknown;
  supportedReasoningEfforts?: unknown;
  supported_reasoning_levels?: unknown;
  thinkingLevels?: unknown;
  requiresZundraSdk?: Optional<boolean>;
}

/** What of the workspace decides which models are offered. */
export interface ModelSnapshot extends AccessSnapshot {
  settings: AccessSnapshot["settings"] & {
    preferences?: Optional<ModelPreferences>;
    models?: Optional<readonly ModelRecord[]>;
    availableModels?: Optional<readonly ModelRecord[]>;
    agentModels?: Optional<Readonly<Record<string, readonly ModelRecord[] | undefined>>>;
  };
}

interface ModelPreferences {
  enabledModels?: unknown;
  defaultModel?: unknown;
}

/**
 * Shown when nothing else is offered. Badges, and texts with a full stop in one word, are keys of
 * the page's texts.
 */
export const featuredModels = [
  {
    id: defaultModelId,
    name: "Gemini 4 Hydrogen",
    short: "Gemini 4 Hydrogen",
    description: "Fast agentic coding and reasoning",
    badge: "model.default",
    tone: "accent",
  },
  {
    id: "gemini-4-argon",
    name: "Gemini 4 Argon",
    short: "Gemini 4 Argon",
    description: "model.pro.desc",
    badge: "model.reasoning",
    tone: "accent",
  },
  {
    id: fastModelId,
    name: "Gemini 3.8 Flash",
    short: "Gemini 3.8 Flash",
    description: "model.flash.desc",
    badge: "model.reasoning",
    tone: "accent",
  },
] as const;

/** The user's models; never none. */
export function enabledModels({ enabledModels: stored }: ModelPreferences): string[] {
  const models = Array.isArray(stored)
    ? stored.filter((id) => typeof id === "string" && id !== "" && id !== "auto")
    : [];
  return models.length > 0 ? (models as string[]) : [defaultModelId];
}

export function preferredChatModel(preferences: ModelPreferences): string {
  const enabled = enabledModels(preferences);
  const { defaultModel } = preferences;
  const preferred = typeof defaultModel === "string" ? defaultModel.trim() : "";
  return enabled.includes(preferred) ? preferred : (enabled[0] ?? defaultModelId);
}

/** Whether the model is chosen anew for every step, which takes the choice of an effort with it. */
export function isAutomaticModel(id: string): boolean {
  return id === "auto" || /^gemini-pro-orchestrator/i.test(id);
}

const overCli = (snapshot: ModelSnapshot, agent: string) =>
  isZundraAgent(agent) && agentTransport(snapshot) === "cli";

/** Whether the effort for a model may be left to the program. */
export function autoEffortOffered(
  snapshot: ModelSnapshot,
  modelId: Optional<string>,
  agent: string = snapshot.agent,
): boolean {
  return !!modelId && !isAutomaticModel(modelId) && !overCli(snapshot, agent);
}

const usualEfforts: readonly Effort[] = ["low", "medium", "high"];

function readEfforts(list: unknown, ...keys: string[]): Effort[] {
  if (!Array.isArray(list)) return [];
  return list
    .map((entry) => (isRecord(entry) ? keys.map((key) => entry[key]).find(Boolean) : entry))
    .filter((effort) => effortSchema.safeParse(effort).success) as Effort[];
}

function recordEfforts(model: ModelRecord): Effort[] {
  const lists = [
    readEfforts(model.efforts),
    readEfforts(model.supportedReasoningEfforts, "reasoningEffort", "effort"),
    readEfforts(model.supported_reasoning_levels, "effort", "reasoningEffort"),
    readEfforts(model.thinkingLevels),
  ];
  return lists.find((efforts) => efforts.length > 0) ?? [];
}

/** Everything that is known of a model, what its agent says first. */
export function modelRecords(
  snapshot: ModelSnapshot,
  modelId: string,
  agent: string,
): ModelRecord[] {
  const { agentModels, models, availableModels } = snapshot.settings;
  const lists: Optional<readonly ModelRecord[]>[] = [
    agentModels?.[agent],
    agentModels?.codex,
    agentModels?.claude,
    models,
    availableModels,
    modelCatalog,
  ];
  return lists.flatMap((list) => list?.find(({ id, model }) => (id || model) === modelId) ?? []);
}

/** The efforts that can be chosen for a model, "auto" first where it is offered. */
export function effortOptionsForModel(
  snapshot: ModelSnapshot,
  modelId: string,
  model?: Optional<ModelRecord>,
  agent: string = snapshot.agent,
): Effort[] {
  if (isAutomaticModel(modelId)) return [];
  if (overCli(snapshot, agent) && /pro|argon/i.test(modelId)) return ["low", "high"];

  const known = [...(model ? [model] : []), ...modelRecords(snapshot, modelId, agent)];
  const told = known.map(recordEfforts).find((efforts) => efforts.length > 0) ?? usualEfforts;
  const efforts = told.filter((effort) => effort !== "auto");
  const offersAuto = efforts.length > 1 && autoEffortOffered(snapshot, modelId, agent);
  return offersAuto ? ["auto", ...efforts] : efforts;
}

/** Medium where it can be had, else the middle one. */
export function defaultEffortFor(efforts: readonly Effort[]): Effort {
  const manual = efforts.filter((effort) => effort !== "auto");
  if (manual.includes("medium")) return "medium";
  return manual[Math.floor((manual.length - 1) / 2)] ?? "medium";
}

const hardThinkers: readonly string[] = [defaultModelId, "gemini-4-neon"];

/** The effort with which a model begins when the user has chosen none. */
export function defaultModelEffort(
  modelId: string,
  fallback: Effort = "medium",
  snapshot?: ModelSnapshot,
): Effort {
  const offered = snapshot && effortOptionsForModel(snapshot, modelId);
  const thinksHard = hardThinkers.includes(modelId) && (!offered || offered.includes("high"));
  if (isAutomaticModel(modelId) || thinksHard) return "high";
  if (offered && offered.length > 0) return defaultEffortFor(offered);
  const levels = modelCatalog.find(({ id }) => id === modelId)?.thinkingLevels;
  return levels ? defaultEffortFor(levels) : fallback;
}

export function normalizePermission(
  value: unknown,
  fallback: ChatPermission = "edit",
): ChatPermission {
  const known = permissionSchema.safeParse(value);
  return known.success ? known.data : fallback;
}
