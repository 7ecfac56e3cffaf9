import { EntitlementSummary } from "@zundra/protocol/entitlements";
import { isRecord } from "@zundra/protocol/values";
import * as z from "zod/mini";
import type { DesktopIdentity } from "../workbench/accounts/desktop-identity.ts";
import type { CloudOrigins } from "./cloud-origins.ts";

const requestTimeoutMs = 8000;
const followUpMs = 2400;

export interface EntitlementSyncOptions {
  identity: Pick<
    DesktopIdentity,
    | "hasActiveSession"
    | "signedIn"
    | "requireSignedIn"
    | "getState"
    | "getIdToken"
    | "setEntitlements"
  >;
  cloud: CloudOrigins;
  /** Answers where the cloud service doesn't know the account. */
  local: { ensureUser(user: { uid: string }): Promise<{ summary: EntitlementSummary }> };
  /** Without a way to spend credits an account has none. */
  canSpendCredits: () => boolean;
}

/** Keeps the account's plan and credits current. Nothing here fails: what isn't known stays as it was. */
export class EntitlementSync {
  readonly #options: EntitlementSyncOptions;
  #running: Promise<void> | undefined;
  #timer: NodeJS.Timeout | undefined;
  #followUp: NodeJS.Timeout | undefined;
  #stopping = new AbortController();

  constructor(options: EntitlementSyncOptions) {
    this.#options = options;
  }

  /** One at a time; whoever asks meanwhile waits for the same. */
  syncAccountEntitlements(): Promise<void> {
    if (!this.#options.identity.hasActiveSession) return Promise.resolve();
    this.#running ??= this.#sync()
      .catch(() => {})
      .finally(() => {
        this.#running = undefined;
      });
    return this.#running;
  }

  /** Syncs when nothing has called for `delayMs`; with `followUp` once more, since usage is booked late. */
  scheduleEntitlementSync(delayMs = 300, followUp = false): void {
    if (!this.#options.identity.hasActiveSession) return;
    const later = (ms: number) => setTimeout(() => void this.syncAccountEntitlements(), ms).unref();
    clearTimeout(this.#timer);
    this.#timer = later(delayMs);
    if (!followUp) return;
    clearTimeout(this.#followUp);
    this.#followUp = later(followUpMs);
  }

  /** Whoever asks afterwards starts another sync. */
  async stop(): Promise<void> {
    clearTimeout(this.#timer);
    clearTimeout(this.#followUp);
    this.#stopping.abort();
    await this.#running;
    this.#stopping = new AbortController();
  }

  async #sync(): Promise<void> {
    const { identity } = this.#options;
    if (!identity.signedIn) await identity.requireSignedIn().catch(() => {});
    const { user } = identity.getState();
    if (!user) return;
    const summary =
      (await this.#askCloud(identity.getIdToken())) ?? (await this.#askThisComputer(user));
    if (summary) identity.setEntitlements(summary);
  }

  async #askThisComputer(user: { uid: string }): Promise<EntitlementSummary | undefined> {
    const { cloud, local, canSpendCredits } = this.#options;
    if (cloud.remoteHasKey || !canSpendCredits()) return undefined;
    return (await local.ensureUser(user)).summary;
  }

  async #askCloud(token: string | null): Promise<EntitlementSummary | undefined> {
    const { cloud } = this.#options;
    for (const origin of token === null ? [] : cloud.remoteCloudCandidates()) {
      try {
        const response = await fetch(`${origin}/v1/account/sync`, {
          method: "POST",
          headers: { Authorization: `Bearer ${token}` },
          signal: AbortSignal.any([this.#stopping.signal, AbortSignal.timeout(requestTimeoutMs)]),
        });
        if (!response.ok) continue;
        cloud.use(origin, true);
        const answer: unknown = await response.json();
        const found = z.safeParse(EntitlementSummary, isRecord(answer) && answer.entitlements);
        if (found.success) return found.data;
      } catch {
        // The next origin may answer.
      }
    }
    return undefined;
  }
}
