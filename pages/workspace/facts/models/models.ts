import { isBotChatId } from "@zundra/protocol/chat-list";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { isGeminiModelRef, modelCatalog } from "@zundra/protocol/models";
import type { Effort } from "@zundra/protocol/schemas";
import { chatOrConfig } from "../open-chat.ts";
import {
  agentEntry,
  agentSignedIn,
  agentTransport,
  chooseGeminiAccess,
  chooseNativeAgentAccess,
  hasAnyGeminiAccess,
  hasCredits,
  hasCustomKey,
} from "./gemini-access.ts";
import type { AgentEntry } from "./gemini-access.ts";
import {
  defaultEffortFor,
  effortOptionsForModel,
  enabledModels,
  featuredModels,
  isAutomaticModel,
  modelRecords,
} from "./model-catalog.ts";
import type { ModelRecord, ModelSnapshot } from "./model-catalog.ts";

type Optional<Value> = Value | null | undefined;

/** What of an agent decides whether it can work now. */
interface RunningAgentEntry extends AgentEntry {
  ready?: Optional<boolean>;
  /** Of the agent's tool on this device, when a cloud service tells of the agent too. */
  nativeReady?: Optional<boolean>;
  canPrepare?: Optional<boolean>;
  installed?: Optional<boolean>;
  /** Models that the agent may use through our gateway. */
  gatewayModels?: Optional<readonly string[]>;
  nativeModels?: Optional<readonly ModelRecord[]>;
  /** Other devices on which the agent's tool runs. */
  nativeDevices?: Optional<readonly unknown[]>;
}

export interface AgentSnapshot extends ModelSnapshot {
  selected?: Optional<string>;
  initialized?: Optional<boolean>;
  chat?: Optional<{ id?: string; model?: Optional<string> }>;
  runtimePreparations?: Optional<Readonly<Record<string, string | undefined>>>;
  settings: Omit<ModelSnapshot["settings"], "agents"> & {
    agents?: Optional<readonly RunningAgentEntry[]>;
    googleSubscriptionDevice?: Optional<string>;
  };
}

const fixedNames = new Map([
  ["gemini-3.1-pro", "Gemini 3.1 Pro"],
  ["gemini-4", "Gemini 4 Argon"],
  ["gemini-4-pro", "Gemini 4 Argon"],
  ["gemini-4.0", "Gemini 4 Argon"],
]);

export function modelDisplayName(snapshot: ModelSnapshot, id: string, agent = "zundra"): string {
  if (isAutomaticModel(id)) return "Auto";
  const featured = featuredModels.filter((model) => model.id === id);
  const named = [...modelRecords(snapshot, id, agent), ...featured].map(
    (model: ModelRecord) => model.displayName || model.name,
  );
  return named.find(Boolean) ?? fixedNames.get(id) ?? gptName(id);
}

const capitalized = (part: string) => part.charAt(0).toUpperCase() + part.slice(1);

function gptName(id: string): string {
  if (!/^gpt-\d/.test(id)) return id;
  return id
    .replace(/^gpt-/, "GPT-")
    .replace(/(?<=-)(?:sol|terra|codex|mini|nano)(?=-|$)/g, capitalized);
}

const providerLabels = { google: "Google", openai: "OpenAI", anthropic: "Anthropic" } as const;
type Provider = keyof typeof providerLabels;

/** A row of the model menu. */
export interface ModelOption {
  id: string;
  name: string;
  short: string;
  description: string;
  efforts: Effort[];
  defaultEffort: Effort;
  provider: Provider;
  providerLabel: string;
}

function modelOption(snapshot: ModelSnapshot, model: ModelRecord, provider: Provider): ModelOption {
  const id = model.id || model.model || "";
  const name = modelDisplayName(snapshot, id, snapshot.agent);
  const efforts = effortOptionsForModel(snapshot, id, model);
  const thinksHard = ["gemini-4-hydrogen", "gemini-4-neon", "auto"].includes(id);
  return {
    id,
    name,
    short: name,
    description: model.description ?? "",
    efforts,
    defaultEffort: provider === "google" && thinksHard ? "high" : defaultEffortFor(efforts),
    provider,
    providerLabel: providerLabels[provider],
  };
}

/** Whether the chat is one with an assistant; those choose their models by themselves. */
export const isAssistantChat = ({ selected, chat }: Pick<AgentSnapshot, "selected" | "chat">) =>
  isBotChatId(selected ?? chat?.id);

/** The Gemini models that the agent may use; nothing when it may use all. */
function modelRestriction(snapshot: AgentSnapshot): readonly string[] | undefined {
  const isZundra = isZundraAgent(snapshot.agent);
  if (isZundra && isAssistantChat(snapshot)) return undefined;
  const entry = agentEntry(snapshot.settings, snapshot.agent);
  const paysItself = hasCustomKey(snapshot) || hasCredits(snapshot);
  const covered = isZundra || paysItself ? undefined : entry?.subscriptionModels;
  return covered ?? entry?.gatewayModels ?? undefined;
}

function geminiModels(snapshot: AgentSnapshot): ModelOption[] {
  const { models, preferences } = snapshot.settings;
  const enabled = enabledModels(preferences ?? {});
  const restriction = modelRestriction(snapshot);
  const hasSdk =
    isZundraAgent(snapshot.agent) &&
    (isAssistantChat(snapshot) || agentTransport(snapshot) !== "cli");
  const offered = (models?.length ? models : modelCatalog).filter(
    ({ id, requiresZundraSdk }: ModelRecord) =>
      !!id &&
      enabled.includes(id) &&
      (!restriction || restriction.includes(id)) &&
      (!requiresZundraSdk || hasSdk || restriction?.includes(id)),
  );
  const shown = offered.length > 0 || restriction ? offered : featuredModels.slice(0, 1);
  return shown.map((model) => modelOption(snapshot, model, "google"));
}

/** The models of Codex or Claude themselves, for which their own account pays. */
function nativeModels(snapshot: AgentSnapshot): ModelOption[] {
  const { agent, settings } = snapshot;
  if (!agentSignedIn(snapshot, agent)) return [];
  const own = settings.agentModels?.[agent];
  const models = own?.length ? own : agentEntry(settings, agent)?.nativeModels;
  const provider = agent === "codex" ? "openai" : "anthropic";
  return (models ?? []).map((model) => modelOption(snapshot, model, provider));
}

/** The model menu for the selected agent. */
export function availableModels(snapshot: AgentSnapshot): ModelOption[] {
  const { agent } = snapshot;
  const hasGemini = hasAnyGeminiAccess(snapshot);
  if (agent === "codex" || agent === "claude") {
    const ids = new Set<string>();
    return [...(hasGemini ? geminiModels(snapshot) : []), ...nativeModels(snapshot)].filter(
      ({ id }) => !ids.has(id) && ids.add(id),
    );
  }
  if (!hasGemini) return [];
  const choosesItself = isZundraAgent(agent) && isAssistantChat(snapshot);
  const auto = choosesItself ? [modelOption(snapshot, { id: "auto" }, "google")] : [];
  return [...auto, ...geminiModels(snapshot)];
}

/** What keeps the selected agent from working, if anything does. */
export interface AgentReadiness {
  status:
    | "sign-in"
    | "checking"
    | "preparing"
    | "prepare"
    | "unavailable"
    | "connect"
    | "select-model"
    | "ready";
  models: ModelOption[];
  selected: ModelOption | undefined;
  canSelectModel: boolean;
  canConfigure: boolean;
  preparing: boolean;
  runtimeReady: boolean;
  /** Agents whose tools must be prepared first. */
  required: string[];
}

export function agentReadiness(snapshot: AgentSnapshot): AgentReadiness {
  const entry = agentEntry(snapshot.settings, snapshot.agent);
  const isAssistant = isAssistantChat(snapshot);
  const { usesGemini, isPaired } = geminiRoad(snapshot);
  const gatewayReady =
    usesGemini && isPaired && (isAssistant || typeof entry?.nativeReady === "boolean");

  const required = requiredRuntimes(snapshot);
  const preparing =
    !gatewayReady &&
    [snapshot.agent, ...required].some((agent) =>
      ["downloading", "preparing"].includes(snapshot.runtimePreparations?.[agent] ?? ""),
    );
  const isInstalled = entry?.available !== false && entry?.installed !== false;
  const runtimeReady =
    required.length === 0 && (isAssistant || gatewayReady || (entry?.ready ?? isInstalled));

  const models = availableModels(snapshot);
  const modelId = chatOrConfig(snapshot).model;
  const mayChoose = !snapshot.selected || isAssistant;
  const selected = models.find(({ id }) => id === modelId) ?? (mayChoose ? models[0] : undefined);

  const identity = snapshot.identity?.status;
  const isSignedIn = identity === "signed-in" || identity === "preview";
  const canSelectModel =
    isSignedIn && !!snapshot.initialized && runtimeReady && models.length > 0 && !preparing;

  const status = (): AgentReadiness["status"] => {
    if (!isSignedIn) return "sign-in";
    if (!snapshot.initialized) return "checking";
    if (preparing) return "preparing";
    if (required.length > 0) return "prepare";
    if (entry?.available === false && !gatewayReady) return "unavailable";
    if (models.length === 0) return "connect";
    if (runtimeReady) return selected ? "ready" : "select-model";
    return entry?.canPrepare ? "prepare" : "unavailable";
  };
  return {
    status: status(),
    models,
    selected,
    canSelectModel,
    canConfigure: canSelectModel && selected !== undefined,
    preparing,
    runtimeReady,
    required,
  };
}

/**
 * Whether the chat's model is Gemini, and whether Gemini can be reached without our own engine on
 * this device.
 */
function geminiRoad(snapshot: AgentSnapshot): { usesGemini: boolean; isPaired: boolean } {
  const access = isZundraAgent(snapshot.agent)
    ? chooseGeminiAccess(snapshot)
    : chooseNativeAgentAccess(snapshot);
  return {
    usesGemini: isGeminiModelRef(chatOrConfig(snapshot).model),
    isPaired:
      access !== "google-subscription" || snapshot.settings.googleSubscriptionDevice === "paired",
  };
}

/** Agents whose tools a turn needs on this device and which aren't ready. */
function requiredRuntimes(snapshot: AgentSnapshot): string[] {
  const { agent, settings } = snapshot;
  const { usesGemini, isPaired } = geminiRoad(snapshot);
  const isNative = !usesGemini && (agent === "codex" || agent === "claude");
  const needsEngine = usesGemini && !isPaired;
  const agents = isNative || (needsEngine && isZundraAgent(agent)) ? [agent] : [];
  if (needsEngine && !isZundraAgent(agent)) agents.push("zundra", agent);
  return agents.filter((id) => {
    const entry = agentEntry(settings, id);
    const runsElsewhere = isNative && !!entry?.nativeDevices?.length;
    return !runsElsewhere && (entry?.nativeReady ?? entry?.ready) === false;
  });
}
