import { normalizeAccessOrder } from "@zundra/protocol/agents";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import type { Preferences } from "@zundra/protocol/records/preferences";
import type { DesktopIdentity } from "../workbench/accounts/desktop-identity.ts";
import type { CloudOrigins } from "./cloud-origins.ts";

export interface BillingOptions {
  identity: Pick<
    DesktopIdentity,
    | "hasActiveSession"
    | "signedIn"
    | "getState"
    | "getIdToken"
    | "refreshIdToken"
    | "requireSignedIn"
  >;
  preferences: () => Readonly<Pick<Preferences, "customKeyEnabled" | "geminiAccessOrder">>;
  /** The user's own Gemini key. */
  ownKey: () => string | null;
  /** A Gemini key that the environment brought along. */
  serverKey: string | null;
  cloud: CloudOrigins;
}

/** Decides who pays for Google-backed work, and with which key. */
export class Billing {
  readonly #options: BillingOptions;

  constructor(options: BillingOptions) {
    this.#options = options;
  }

  /** Credits pay for calls through a cloud service, or with its key; never for the user's own key. */
  get canSpendCredits(): boolean {
    const { cloud, serverKey } = this.#options;
    return (cloud.activeCloudOrigin() ?? serverKey) !== null;
  }

  hasCloudCreditsAvailable(): boolean {
    const { identity } = this.#options;
    if (!identity.hasActiveSession || !this.canSpendCredits) return false;
    return (identity.getState().entitlements?.credits.balance ?? 0) > 0;
  }

  /** Whether work with a key uses the user's own, not the credits. */
  isCustomKeyPrioritized(): boolean {
    if (!this.#ownKeyIsReady) return false;
    if (!this.hasCloudCreditsAvailable()) return true;
    const order = this.#accessOrder;
    return order.indexOf("google-api") < order.indexOf("zundra-credits");
  }

  /** Whether the user's Google AI plan goes first; whoever asks knows whether there is one. */
  isGoogleSubscriptionPrioritized(): boolean {
    const first = this.#accessOrder.find(
      (source) => source === "google-subscription" || this.#isReady(source),
    );
    return first === "google-subscription";
  }

  apiBillingSource(): GoogleBilling {
    return this.isCustomKeyPrioritized() ? "google-api" : "zundra-credits";
  }

  /** Who pays next; nobody when no way is open. */
  resolveActiveBillingSource(googleAccountConnected: boolean): GoogleBilling | null {
    if (!this.#options.identity.hasActiveSession) return null;
    const isReady = (source: GoogleBilling) =>
      source === "google-subscription" ? googleAccountConnected : this.#isReady(source);
    return this.#accessOrder.find(isReady) ?? null;
  }

  /** The key for the Gemini API, or for the cloud service in its place. */
  readKey(): string | null {
    const { identity, cloud, serverKey, ownKey } = this.#options;
    if (!identity.hasActiveSession) return null;
    if (!identity.signedIn) identity.requireSignedIn().catch(() => {});
    if (this.isCustomKeyPrioritized()) return ownKey();
    if (cloud.activeCloudOrigin()) return identity.getIdToken();
    return this.hasCloudCreditsAvailable() ? serverKey : null;
  }

  /** Renews what `readKey` gives, and gives it. */
  async refreshKey(): Promise<string | null> {
    const { identity, cloud } = this.#options;
    if (!identity.hasActiveSession) return null;
    const usesToken = !this.isCustomKeyPrioritized() && cloud.activeCloudOrigin() !== undefined;
    if (usesToken) await identity.refreshIdToken(true).catch(() => {});
    else if (!identity.signedIn) await identity.requireSignedIn().catch(() => {});
    return this.readKey();
  }

  readMediaKey(): string | null {
    const { identity, ownKey } = this.#options;
    if (!identity.hasActiveSession) return null;
    if (this.isCustomKeyPrioritized()) return ownKey();
    const isSpent = identity.getState().entitlements && !this.hasCloudCreditsAvailable();
    return isSpent ? null : this.readKey();
  }

  /** Where the cloud service stands in for the Gemini API; nothing when calls go there directly. */
  readGeminiBaseUrl(): string | null {
    const { identity, cloud } = this.#options;
    if (!identity.hasActiveSession || this.isCustomKeyPrioritized()) return null;
    const origin = cloud.activeCloudOrigin();
    return origin ? `${origin}/v1` : null;
  }

  get #accessOrder(): GoogleBilling[] {
    return normalizeAccessOrder(this.#options.preferences().geminiAccessOrder);
  }

  get #ownKeyIsReady(): boolean {
    const { identity, preferences, ownKey } = this.#options;
    return identity.hasActiveSession && preferences().customKeyEnabled && ownKey() !== null;
  }

  #isReady(source: "google-api" | "zundra-credits"): boolean {
    return source === "google-api" ? this.#ownKeyIsReady : this.hasCloudCreditsAvailable();
  }
}
