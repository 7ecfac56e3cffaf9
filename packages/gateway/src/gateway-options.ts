import type { WebSearchEntry } from "@zundra/protocol/records/web-search";
import type { AnswerUsage } from "./gemini/answer.ts";

/** Which of Google's features an agent may use, and who hears of them. */
export interface GatewayCapabilities {
  urlContext?: boolean;
  /** "off": agents on this gateway don't search the web. */
  webSearchSidecar?: string;
  /** The chat leaves to each step how hard the model thinks. */
  automaticThinking?: boolean;
  /** `fetchImpl` leads to an agent on the user's Google subscription, which answers in steps. */
  nativeSubscriptionReplay?: boolean;
  /** Hears of each search when it begins and when it is over. */
  onWebSearch?: ((entry: WebSearchEntry) => void) | undefined;
  /** Hears that an answer waits for the network, and that it does no more. Without it nothing waits for long. */
  onNetwork?: ((isThere: boolean) => void) | undefined;
  [more: string]: unknown;
}

/** One request that a model has answered. */
export interface GatewayUsage {
  id: string;
  /** The agent's own session. */
  sessionId?: string | undefined;
  model: string;
  tokens: AnswerUsage;
}

/** Functions are asked at every request, so that a new key or preference counts at once. */
export interface GatewayOptions {
  apiKey: () => string;
  refreshKey?: (() => Promise<unknown> | undefined) | undefined;
  geminiBaseUrl?: (() => string | null | undefined) | undefined;
  /** `owner` is whoever the agent's request says that it works for. */
  getCapabilities: (owner?: string) => GatewayCapabilities;
  fetchImpl?: typeof fetch | undefined;
  /** What agents must show. */
  localToken: string;
  onUsage?: ((usage: GatewayUsage) => void) | undefined;
}
