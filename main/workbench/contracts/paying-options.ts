import type { GoogleBilling } from "@zundra/protocol/records/choices";

/** Which Google-backed features are on. */
export interface GeminiCapabilities {
  googleSearch: boolean;
  urlContext: boolean;
  imageGeneration: boolean;
  chartRendering: boolean;
  [more: string]: unknown;
}

/** Who pays for Google-backed work, and with which key. */
export interface PayingOptions {
  getKey: () => string | null;
  /** For media tools; `getKey` where it is absent. */
  getMediaKey?: () => string | null;
  /** Reads the key anew after Google refused it. */
  refreshKey?: () => Promise<unknown> | undefined;
  getGeminiBaseUrl?: () => string | undefined;
  /** Stands in for the network where agents with a loop of their own ask the Gemini API; nothing for the network. */
  getGeminiFetch?: () => typeof fetch | undefined;
  getApiBillingSource?: () => GoogleBilling;
  /** The user wants the AI plan with Google to pay before a key or credits do. */
  isSubscriptionPreferred?: () => boolean;
  getCapabilities: () => GeminiCapabilities;
}
