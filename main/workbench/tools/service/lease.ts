import { MediaInputError } from "@zundra/gateway/interactions";
import type { ToolDefinition } from "@zundra/gateway/tools/catalog";
import { toolBillingLabels } from "@zundra/protocol/agents";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import { isWindowTool } from "@zundra/protocol/tool-names";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import type { GoogleClient } from "@zundra/gateway/research/google-client";
import { cancelled } from "../tool-answers.ts";
import type { ToolRequest } from "../tool-request.ts";
import type {
  Capabilities,
  ToolLeaseOwner,
  ToolServiceOptions,
  UsageReport,
} from "./service-options.ts";

type Fields = Record<string, unknown>;

/** A found picture as it was saved. */
export interface ImageAsset {
  path: string;
  sha256: string;
}

/** Who pays for a turn's calls to Google, fixed when it begins. */
export interface LeasePayment {
  key: string | null;
  billing: GoogleBilling;
  useSubscription: boolean;
  baseUrl: string | undefined;
}

/**
 * What one turn may call, on whose account, and what its tools remember of each other. It all ends with the turn.
 */
export class Lease {
  readonly owner: ToolLeaseOwner;
  readonly capabilities: Capabilities;
  readonly catalog: readonly ToolDefinition[];
  readonly payment: LeasePayment;
  readonly controller = new AbortController();
  /** The calls that run, by the id that each was given. */
  readonly requests = new Map<string, ToolRequest>();
  isActive = true;
  mayUseWindows = true;
  /** Google has refused for want of credit, and is asked for nothing more. */
  isOutOfCredit = false;

  /** Answers of searches, by tool and arguments. */
  readonly searchResults = new Map<string, ToolCallResult>();
  readonly imageReadGroups = new Map<string, { key: string; result: Promise<ToolCallResult> }>();
  /** Found videos by address. */
  readonly videoMetadata = new Map<string, Fields>();
  readonly discoveredVideos = new Set<string>();
  /** By the digest of the picture as it was found. */
  readonly imageAssets = new Map<string, ImageAsset>();

  readonly #options: ToolServiceOptions;

  constructor(
    owner: ToolLeaseOwner,
    lease: Pick<Lease, "capabilities" | "catalog" | "payment">,
    options: ToolServiceOptions,
  ) {
    this.owner = { ...owner };
    this.capabilities = lease.capabilities;
    this.catalog = lease.catalog;
    this.payment = lease.payment;
    this.#options = options;
  }

  leaveWindows(): void {
    this.mayUseWindows = false;
    for (const { tool, controller } of this.requests.values()) {
      if (isWindowTool(tool)) controller.abort(cancelled());
    }
  }

  /** As answers name whoever pays; the ledger reads it back. */
  get billingLabel(): string {
    return googleBillingLabel(this.payment.billing);
  }

  get hasGoogleSource(): boolean {
    const { key, useSubscription } = this.payment;
    const hasSubscription = useSubscription && this.#options.subscriptionClient !== undefined;
    return !this.isOutOfCredit && (Boolean(key) || hasSubscription);
  }

  /** Whether the status says that no credit is left. Nothing is then asked again on another account. */
  notePayment(status: number | undefined): boolean {
    if (status !== 402) return false;
    this.isOutOfCredit = true;
    return true;
  }

  /** Fails without a source. */
  googleClient(onUsage: UsageReport, apiVersion?: string): GoogleClient {
    const { key, useSubscription, baseUrl, billing } = this.payment;
    const { subscriptionClient, gateway, refreshKey, getApiBillingSource } = this.#options;
    if (!key && useSubscription && subscriptionClient) {
      const client = subscriptionClient;
      return {
        create: (request, signal) => client.create(request, signal, onUsage),
        generateContent: (model, body, signal, version = apiVersion) =>
          client.generateContent(model, body, signal, version, onUsage),
        withUploadedFiles: (files, signal, consume) =>
          client.withUploadedFiles(files, signal, consume),
      };
    }
    if (!key)
      throw new MediaInputError(
        "Connect a Google API key in Settings to use this media operation.",
      );
    const renew = async () => {
      const renewed = await refreshKey?.();
      const isOurs = getApiBillingSource?.() === "zundra-credits";
      if (typeof renewed !== "string" || !isOurs) return undefined;
      this.payment.key = renewed;
      return renewed;
    };
    return new gateway.InteractionsClient({
      apiKey: key,
      baseUrl,
      apiVersion,
      onUsage,
      ...(billing === "zundra-credits" && refreshKey && { refreshKey: renew }),
    });
  }
}

function googleBillingLabel(billing: GoogleBilling): string {
  return toolBillingLabels[billing] ?? toolBillingLabels["google-api"];
}
