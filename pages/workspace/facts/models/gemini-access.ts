import { isGoogleBilling, isKnownAgent, normalizeAccessOrder } from "@zundra/protocol/agents";
import { canonicalAgentId, isZundraAgent, legacyZundra } from "@zundra/protocol/engine-identity";
import { defaultModelId, isGeminiModelRef } from "@zundra/protocol/models";
import type { GoogleBilling } from "@zundra/protocol/records/choices";

type Optional<Value> = Value | null | undefined;

/** What the settings tell of an agent. */
export interface AgentEntry {
  id: string;
  signedIn?: Optional<boolean>;
  available?: Optional<boolean>;
  transport?: Optional<string>;
  /** Gemini models that the Google subscription covers for this agent. */
  subscriptionModels?: Optional<readonly string[]>;
}

interface Quota {
  label?: Optional<string>;
  resetAt?: Optional<string>;
  disabled?: Optional<boolean>;
  remainingFraction?: Optional<number>;
  remainingAmount?: Optional<number>;
}

export interface GoogleSubscription {
  connected?: Optional<boolean>;
  online?: Optional<boolean>;
  usage?: Optional<{ checkedAt?: Optional<string>; quotas?: Optional<readonly Quota[]> }>;
}

/** What of the workspace decides who pays for a turn. */
export interface AccessSnapshot {
  agent: string;
  chat?: Optional<{ model?: Optional<string> }>;
  /** What the composer holds for the next chat. */
  config: { model?: Optional<string> };
  hasKey?: Optional<boolean>;
  identity?: Optional<{
    status?: Optional<string>;
    entitlements?: Optional<{ credits?: Optional<{ balance?: Optional<number> }> }>;
  }>;
  settings: {
    preferences?: Optional<{
      geminiAccessOrder?: unknown;
      customKeyEnabled?: Optional<boolean>;
    }>;
    billingSource?: Optional<string>;
    codexInferenceAvailable?: Optional<boolean>;
    codexLoginAvailable?: Optional<boolean>;
    agents?: Optional<readonly AgentEntry[]>;
    googleSubscription?: Optional<GoogleSubscription>;
  };
}

export function agentEntry<Entry extends { id: string }>(
  settings: { agents?: Optional<readonly Entry[]> },
  agent: string,
): Entry | undefined {
  const id = canonicalAgentId(agent);
  return settings.agents?.find((entry) => canonicalAgentId(entry.id) === id);
}

export function isAgentAvailable(agent: string, settings: AccessSnapshot["settings"]): boolean {
  return isKnownAgent(agent) && agentEntry(settings, agent)?.available !== false;
}

/** How the zundra agent's engine is driven: "sdk" or "cli". */
export function agentTransport({ settings }: Pick<AccessSnapshot, "settings">): string {
  const transportOf = (id: string) => settings.agents?.find((entry) => entry.id === id)?.transport;
  return transportOf("zundra") || transportOf(legacyZundra.agent) || "sdk";
}

export function hasCustomKey({ hasKey, settings }: AccessSnapshot): boolean {
  return hasKey === true && settings.preferences?.customKeyEnabled !== false;
}

export function hasCredits({ identity }: AccessSnapshot): boolean {
  return identity?.status === "signed-in" && (identity.entitlements?.credits?.balance ?? 0) > 0;
}

export function hasSubscription({ settings }: AccessSnapshot): boolean {
  const { connected, online } = settings.googleSubscription ?? {};
  return connected === true && online !== false;
}

/** The device that is signed in to Google's plan can't be reached. */
export function isSubscriptionAway({ settings }: AccessSnapshot): boolean {
  const { connected, online } = settings.googleSubscription ?? {};
  return connected === true && online === false;
}

/** A report older than this says nothing about now. */
const reportLifetime = 20 * 60_000;
const planLimit = /^(?:5-hour|daily|weekly|monthly|plan) limit$/;

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

function isUsedUp({ disabled, remainingFraction, remainingAmount }: Quota): boolean {
  if (disabled) return true;
  const left = typeof remainingFraction === "number" ? remainingFraction : remainingAmount;
  return isFiniteNumber(left) && left <= 0;
}

/** One limit of the plan is enough; of the quotas of single models all must be used up. */
export function isSubscriptionQuotaExhausted(
  { usage }: GoogleSubscription,
  now = Date.now(),
): boolean {
  const checkedAt = Date.parse(usage?.checkedAt ?? "");
  if (!(now - checkedAt <= reportLifetime)) return false;
  const quotas = (usage?.quotas ?? [])
    .map((quota) => ({
      name: (quota.label ?? "").trim().toLowerCase().replace(/\s+/g, " "),
      isUsedUp: isUsedUp(quota),
      isOver: Date.parse(quota.resetAt ?? "") <= now,
    }))
    .filter(({ name, isOver }) => name !== "" && !isOver);
  if (quotas.some(({ name, isUsedUp }) => isUsedUp && planLimit.test(name))) return true;
  const others = quotas.filter(({ name }) => name !== "google ai credits");
  return others.length > 0 && others.every(({ isUsedUp }) => isUsedUp);
}

function firstAccess(
  snapshot: AccessSnapshot,
  available: Readonly<Record<GoogleBilling, boolean>>,
): GoogleBilling | undefined {
  const order = normalizeAccessOrder(snapshot.settings.preferences?.geminiAccessOrder);
  return order.find((source) => available[source]);
}

/** Who pays when the zundra agent works. */
export function chooseGeminiAccess(
  snapshot: AccessSnapshot,
  now = Date.now(),
): GoogleBilling | null {
  const { billingSource, googleSubscription } = snapshot.settings;
  const isConnected = hasSubscription(snapshot);
  const hasKey = hasCustomKey(snapshot);
  const hasBalance = hasCredits(snapshot);
  const canSwitch = hasKey || hasBalance;
  const isExhausted = canSwitch && isSubscriptionQuotaExhausted(googleSubscription ?? {}, now);
  const access = firstAccess(snapshot, {
    "google-subscription": isConnected && !isExhausted,
    "google-api": hasKey,
    "zundra-credits": hasBalance,
  });
  if (access) return access;

  const isUseless =
    (billingSource === "google-api" && !hasKey) ||
    (billingSource === "google-subscription" && !isConnected);
  return isGoogleBilling(billingSource) && !isUseless ? billingSource : null;
}

/** Whether the Google subscription pays for a chat of Codex or Claude with the model it has. */
function subscriptionCovers(snapshot: AccessSnapshot, agent = snapshot.agent): boolean {
  if (agent !== "codex" && agent !== "claude") return false;
  const models = agentEntry(snapshot.settings, agent)?.subscriptionModels ?? [];
  if (!hasSubscription(snapshot) || models.length === 0) return false;
  const model = snapshot.chat?.model || snapshot.config.model;
  return !isGeminiModelRef(model) || models.includes(model === "auto" ? defaultModelId : model);
}

/** Who pays for Gemini when Codex or Claude works with it. */
export function chooseNativeAgentAccess(snapshot: AccessSnapshot): GoogleBilling | null {
  const access = firstAccess(snapshot, {
    "google-subscription": subscriptionCovers(snapshot),
    "google-api": hasCustomKey(snapshot),
    "zundra-credits": hasCredits(snapshot),
  });
  return access ?? null;
}

export function hasAnyGeminiAccess(snapshot: AccessSnapshot): boolean {
  return (
    (isZundraAgent(snapshot.agent) && hasSubscription(snapshot)) ||
    subscriptionCovers(snapshot) ||
    hasCustomKey(snapshot) ||
    hasCredits(snapshot)
  );
}

type CreditsTextKey = "error.creditsExhausted" | "error.creditsExhaustedApiOnly";

/** Whether a turn that failed for want of credits could go on with another access. */
export function isCreditsExhaustedError(
  snapshot: AccessSnapshot,
  error: Optional<{ kind?: unknown; message?: unknown }>,
  translate: (key: CreditsTextKey) => string = (key) => key,
): boolean {
  if (!error) return false;
  const says = (kind: string, key: CreditsTextKey) =>
    error.kind === kind || error.message === key || error.message === translate(key);
  if (says("credits-exhausted-all", "error.creditsExhausted")) {
    return chooseGeminiAccess(snapshot) !== null;
  }
  const isApiOnly = says("credits-exhausted-api", "error.creditsExhaustedApiOnly");
  return isApiOnly && hasAnyGeminiAccess(snapshot);
}

/** Whether the agent's own account is signed in. */
export function agentSignedIn(snapshot: AccessSnapshot, agent: string): boolean {
  if (isZundraAgent(agent)) return hasSubscription(snapshot);
  const { settings } = snapshot;
  const signedIn = agentEntry(settings, agent)?.signedIn;
  if (agent !== "codex" || typeof signedIn === "boolean") return signedIn === true;
  return settings.codexInferenceAvailable === true || settings.codexLoginAvailable === true;
}
