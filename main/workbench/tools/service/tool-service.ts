import { randomBytes } from "node:crypto";
import type { Server } from "node:http";
import { isAbsolute } from "node:path";
import { buildToolCatalog, type ToolDefinition } from "@zundra/gateway/tools/catalog";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { CancelledError } from "@zundra/system/limits";
import { sha256 } from "@zundra/system/sha256";
import { noMail, type PeerMail } from "../../contracts/peer-mail.ts";
import { cancelled } from "../tool-answers.ts";
import { ToolNews } from "../tool-news.ts";
import type { ToolRequest } from "../tool-request.ts";
import { ToolRequests } from "../tool-requests.ts";
import type { TurnOwner } from "../turn-artifacts.ts";
import { mediaMcpEnvironment } from "./bridge-environment.ts";
import { Lease, type LeasePayment } from "./lease.ts";
import type { Capabilities, ToolLeaseOwner, ToolServiceOptions } from "./service-options.ts";
import { createToolServer } from "./tool-server.ts";

/** What one turn has of the tools. */
export interface ToolLease {
  owner: TurnOwner;
  connection: { endpoint: string; token: string };
  /** How an agent starts the bridge through which it calls them. */
  mcp: { command: string; args: string[]; env: Record<string, string> };
  /** None once the turn has ended. */
  tools: () => readonly ToolDefinition[];
  /** For agents that call the program without a bridge. */
  call: (
    name: string,
    args: unknown,
    requestId: string,
    signal?: AbortSignal,
  ) => Promise<ToolCallResult>;
  /** Ends the calls that work in the user's windows, and lets no other begin. */
  leaveWindows: () => void;
  /** Settles when nothing of the turn's calls is left. */
  end: () => Promise<void>;
}

/**
 * The program's own tools for agents, in one private server that answers an agent only while its turn lasts. Every
 * call belongs to the turn whose token it shows, whenever it comes.
 */
export class ToolService {
  readonly news = new ToolNews();
  readonly #options: ToolServiceOptions;
  readonly #requests: ToolRequests;
  /** By the digest of their tokens. */
  readonly #leases = new Map<string, Lease>();
  #server: Server | undefined;
  #starting: Promise<number> | undefined;
  #stopping: Promise<void> | undefined;
  /** How often the service was stopped. */
  #generation = 0;

  constructor(options: ToolServiceOptions) {
    if (!isAbsolute(options.root)) {
      throw new Error("The media artifact root must be an absolute app-owned path.");
    }
    this.#options = options;
    this.#requests = new ToolRequests(options, this.news);
  }

  /** The tools of a turn that would begin now. */
  tools(capabilities?: Capabilities): ToolDefinition[] {
    const { getKey, getApiBillingSource, additionalTools = [] } = this.#options;
    const getCapabilities = capabilities ? () => capabilities : this.#options.getCapabilities;
    const catalog = buildToolCatalog({ ...this.#options, getCapabilities });
    const all = withAdditional(catalog, additionalTools);
    if (getKey?.()) {
      const isOnCredits = getApiBillingSource?.() === "zundra-credits";
      return isOnCredits ? rewritten(all, onCredits) : all;
    }
    return this.#hasSubscription ? rewritten(all, onSubscription) : all;
  }

  async beginTurn(owner: ToolLeaseOwner): Promise<ToolLease> {
    if (!owner.chatId || !owner.turnId) {
      throw new Error("Media calls need an explicit chat and turn owner.");
    }
    if (this.#stopping) throw new Error("The media bridge is stopping.");
    const generation = this.#generation;
    const port = await this.#start();
    this.#checkGeneration(generation);
    this.#checkFree(owner);
    let key = owner.forceSubscription ? null : (this.#options.getKey?.() ?? null);
    if (!key && !owner.forceSubscription && this.#options.prepareSubscription) {
      await this.#options.prepareSubscription().catch(() => undefined);
      this.#checkGeneration(generation);
      this.#checkFree(owner);
      key = this.#options.getKey?.() ?? null;
    }
    const lease = this.#makeLease(owner, key);
    const token = randomBytes(32).toString("base64url");
    const digest = sha256(token);
    this.#leases.set(digest, lease);
    return this.#handOut(lease, digest, { endpoint: `http://127.0.0.1:${port}`, token });
  }

  /** The Google key, or who pays for it, has changed. Calls on other accounts go on. */
  abortGoogleRequests(): Promise<void> {
    return this.#abort(
      ({ provider }) => provider === "gemini",
      "Google media credentials changed.",
    );
  }

  async abortGoogleSubscriptionRequests(): Promise<void> {
    await Promise.allSettled([
      this.#abort(isOnSubscription, "Google AI subscription account changed."),
      this.#options.subscriptionClient?.abortAll(),
    ]);
  }

  /** Ends every turn's tools. The next turn starts the service again. */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop().finally(() => (this.#stopping = undefined));
    return this.#stopping;
  }

  get #hasSubscription(): boolean {
    const { subscriptionClient, isGoogleSubscriptionAvailable } = this.#options;
    return Boolean(subscriptionClient && isGoogleSubscriptionAvailable?.());
  }

  #start(): Promise<number> {
    this.#starting ??= this.#listen().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    });
    return this.#starting;
  }

  #listen(): Promise<number> {
    const server = createToolServer({
      leaseFor: (token) => this.#leases.get(sha256(token)),
      run: (order) => this.#requests.run(order),
      takeMail: (lease) => this.#takeMail(lease),
    });
    this.#server = server;
    return listenOnLoopback(server);
  }

  #checkGeneration(generation: number): void {
    if (this.#generation !== generation || this.#stopping) {
      throw new Error("The media bridge stopped before this turn started.");
    }
  }

  #checkFree({ chatId, turnId }: TurnOwner): void {
    const isSame = ({ owner }: Lease) => owner.chatId === chatId && owner.turnId === turnId;
    if ([...this.#leases.values()].some(isSame)) {
      throw new Error("This media turn already owns a lease.");
    }
  }

  #makeLease(owner: ToolLeaseOwner, key: string | null): Lease {
    const { getApiBillingSource, getGeminiBaseUrl, getCapabilities, subscriptionClient } =
      this.#options;
    const useSubscription =
      !key && Boolean(subscriptionClient) && (owner.forceSubscription || this.#hasSubscription);
    const payment: LeasePayment = {
      key,
      useSubscription,
      billing: useSubscription ? "google-subscription" : (getApiBillingSource?.() ?? "google-api"),
      baseUrl: getGeminiBaseUrl?.(),
    };
    const capabilities = { ...(owner.capabilities ?? getCapabilities?.()) };
    const catalog = owner.forceSubscription
      ? this.#subscriptionCatalog(capabilities, useSubscription)
      : this.tools(capabilities);
    const all = withAdditional(catalog, owner.additionalTools ?? []);
    return new Lease(owner, { capabilities, catalog: all, payment }, this.#options);
  }

  /** What a turn may call that must not cost anything else. */
  #subscriptionCatalog(capabilities: Capabilities, isAvailable: boolean): ToolDefinition[] {
    const catalog = buildToolCatalog({
      ...this.#options,
      getCapabilities: () => capabilities,
      getKey: () => undefined,
      isGoogleSubscriptionAvailable: () => isAvailable,
    });
    const { additionalTools = [] } = this.#options;
    return withAdditional(rewritten(catalog, onSubscription), additionalTools);
  }

  #handOut(lease: Lease, digest: string, connection: ToolLease["connection"]): ToolLease {
    const { command, args } = this.#options.bridge;
    const { chatId, turnId } = lease.owner;
    return {
      owner: { chatId, turnId },
      connection,
      mcp: {
        command,
        args: [...args],
        env: mediaMcpEnvironment(connection.endpoint, connection.token),
      },
      tools: () => (lease.isActive ? lease.catalog : []),
      call: async (name, given, requestId, signal) => {
        const result = await this.#requests.run({ lease, name, args: given, requestId, signal });
        // Mail leaves its box only for somebody who is still there to read it.
        const isGone = signal?.aborted || !lease.isActive;
        const { text: mail } = isGone ? noMail : await this.#takeMail(lease);
        return mail ? { ...result, mail } : result;
      },
      leaveWindows: () => lease.leaveWindows(),
      end: () => this.#endLease(digest, lease),
    };
  }

  /** A mailbox that can't be read is no reason to lose an answer. */
  async #takeMail(lease: Lease): Promise<PeerMail> {
    try {
      const { peers } = lease.owner.elsewhere ?? this.#options;
      return (await peers?.take(lease.owner)) ?? noMail;
    } catch {
      return noMail;
    }
  }

  async #endLease(digest: string, lease: Lease): Promise<void> {
    lease.isActive = false;
    this.#leases.delete(digest);
    lease.controller.abort(cancelled());
    await Promise.allSettled([...lease.requests.values()].map(({ job }) => job));
    const { browser, computer } = this.#options;
    await browser?.end(lease.owner);
    await computer?.end(lease.owner);
  }

  async #abort(isMeant: (request: ToolRequest) => boolean, reason: string): Promise<void> {
    const requests = [...this.#leases.values()].flatMap((lease) => [...lease.requests.values()]);
    const meant = requests.filter(isMeant);
    for (const { controller } of meant) controller.abort(new CancelledError(reason));
    await Promise.allSettled(meant.map(({ job }) => job));
  }

  async #stop(): Promise<void> {
    this.#generation += 1;
    await this.#starting?.catch(() => undefined);
    const ends = [...this.#leases].map(([digest, lease]) => this.#endLease(digest, lease));
    const subscription = this.#options.subscriptionClient?.stop().catch(() => undefined);
    const results = await Promise.allSettled([...ends, subscription]);
    const server = this.#server;
    this.#server = undefined;
    this.#starting = undefined;
    if (server) await closeServer(server);
    const failed = results.find((result) => result.status === "rejected");
    if (failed) throw failed.reason as Error;
  }
}

const isOnSubscription = ({ lease: { payment } }: ToolRequest) =>
  !payment.key && payment.useSubscription;

const onCredits = (text: string) => text.replaceAll("Google API", "Zundra credits (Google API)");

/** Where a key is needed and nothing else does, that stays. */
const onSubscription = (text: string) =>
  text.replace(/(?<!requires a )Google API(?:\s+(?:key|account))?/g, "Google AI subscription");

const rewritten = (tools: readonly ToolDefinition[], rewrite: (text: string) => string) =>
  tools.map((tool) => ({ ...tool, description: rewrite(tool.description) }));

/** Adds tools that others bring. One that is known may come again, but not with other arguments. */
function withAdditional(
  catalog: readonly ToolDefinition[],
  additional: readonly ToolDefinition[],
): ToolDefinition[] {
  const all = [...catalog];
  for (const tool of additional) {
    const known = all.find(({ name }) => name === tool.name);
    if (!known) all.push(tool);
    else if (JSON.stringify(known.inputSchema) !== JSON.stringify(tool.inputSchema)) {
      throw new Error("The additional tool contract changed.");
    }
  }
  return all;
}
