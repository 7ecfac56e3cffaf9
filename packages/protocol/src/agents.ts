import { legacyZundra } from "./engine-identity.ts";
import { googleBillingSchema } from "./records/choices.ts";
import type { GoogleBilling } from "./records/choices.ts";
import type { AgentId, BillingSource } from "./schemas.ts";

export interface Agent {
  readonly id: AgentId;
  readonly name: string;
  readonly icon?: string;
  /** Shown with the product's own mark instead of an icon. */
  readonly brand?: string;
}

export const agentList: readonly Agent[] = [
  { id: "zundra", name: "Zundra", brand: "zundra" },
  { id: "codex", name: "Codex", icon: "codex" },
  { id: "claude", name: "Claude", icon: "claude" },
];

const findAgent = (id: unknown) => agentList.find((agent) => agent.id === id);

export function agentNameFor(id: unknown): string {
  return findAgent(id)?.name ?? "Zundra";
}

export function isKnownAgent(id: unknown): boolean {
  return findAgent(id) !== undefined || id === legacyZundra.agent;
}

export const billingSourceLabels: Readonly<Partial<Record<BillingSource, string>>> = {
  "google-subscription": "Google AI subscription",
  "google-api": "Google API",
  "zundra-credits": "Zundra credits",
  "codex-account": "Codex account",
  "claude-account": "Claude account",
  "anthropic-api": "Anthropic API",
};

/** Who paid for a tool's work, as its result says it: pages read these texts back. */
export const toolBillingLabels = {
  "google-api": "Google API",
  "google-subscription": "Google AI subscription",
  "zundra-credits": "Zundra credits",
  "google-account": "Google Account",
  "codex-account": "Codex account quota",
} as const;

/** Without a wish of the user's the ways to pay for Gemini are tried as they are listed. */
const accessOrder = googleBillingSchema.options;

export function isGoogleBilling(value: unknown): value is GoogleBilling {
  return accessOrder.some((source) => source === value);
}

/**
 * The order in which the three ways to pay for Gemini are tried; what `stored` leaves out comes
 * last.
 */
export function normalizeAccessOrder(stored: unknown): GoogleBilling[] {
  const chosen = Array.isArray(stored) ? stored.filter(isGoogleBilling) : [];
  return [...new Set([...chosen, ...accessOrder])];
}
