import {
  type BridgeErrorCode,
  type BridgeRequest,
  bridgeErrorCodes,
} from "@zundra/protocol/bridge";
import { textOf } from "@zundra/protocol/values";
import type { ActiveRequests } from "./active-requests.ts";
import type { BridgeLine } from "./bridge-line.ts";
import type { CloudTurns } from "./cloud-turns.ts";
import { type BridgeContext, BridgeError } from "./context.ts";
import type { MountRequests } from "./mount-requests.ts";
import type { Mounts } from "./mounts.ts";
import { channelOf } from "./provisioning.ts";
import type { BridgeServices, RequestService } from "./services.ts";

/** The furthest that a deadline of most requests may lie ahead. */
export const longestDeadlineMs = 120_000;
const longestServiceMs = 15 * 60_000;

export interface RoutingOptions {
  context: BridgeContext;
  mounts: Mounts;
  active: ActiveRequests;
  turns: CloudTurns;
  mountRequests: MountRequests;
  /** Missing until the user has agreed to more than files. */
  services: () => BridgeServices | undefined;
  /** Takes a piece of a file for a chat whose files stay on this device. */
  receiveAttachment: (request: BridgeRequest) => Promise<unknown>;
}

/** Requests that one of this device's services answers. */
interface ServiceFamily {
  methods: RegExp;
  service: "googleWorkspace" | "browser" | "computer" | "deviceHost";
  /** Only for the device's own channel. */
  onChannel: boolean;
  furthestDeadlineMs: number;
  /** Says why it failed. */
  explains: boolean;
}

const families: readonly ServiceFamily[] = [
  {
    methods: /^bridge\.google-workspace\.call$/,
    service: "googleWorkspace",
    onChannel: true,
    furthestDeadlineMs: longestDeadlineMs,
    explains: false,
  },
  {
    methods: /^bridge\.browser\./,
    service: "browser",
    onChannel: false,
    furthestDeadlineMs: Infinity,
    explains: false,
  },
  {
    methods: /^bridge\.computer\./,
    service: "computer",
    onChannel: true,
    furthestDeadlineMs: Infinity,
    explains: true,
  },
  {
    methods: /^bridge\.(?:device\.|preview\.device-)/,
    service: "deviceHost",
    onChannel: true,
    furthestDeadlineMs: Infinity,
    explains: true,
  },
];

/** Finds who answers a request, and whether it may be asked at all. */
export class RequestRouting {
  readonly #options: RoutingOptions;

  constructor(options: RoutingOptions) {
    this.#options = options;
  }

  async answer(request: BridgeRequest, line: BridgeLine): Promise<void> {
    const { requestId, workspaceId, leaseId, chatId, turnId, deadlineMs } = request;
    const reply = await this.#serve(request, line);
    if (!reply) return;
    const place = { requestId, workspaceId, leaseId, chatId, turnId, deadlineMs };
    line.send({ type: "bridge.result", ...place, ...reply });
  }

  /** Nothing, where the service has no right to an answer. */
  #serve(request: BridgeRequest, line: BridgeLine): Promise<Reply | undefined> {
    const { active, mountRequests, context } = this.#options;
    const { method, params, workspaceId } = request;
    if (method === "bridge.request.cancel") {
      const isCurrent = request.leaseId === line.leaseId;
      if (isCurrent) active.cancel(textOf(params.targetRequestId));
      return replyWith(async () => ({ cancelled: true }), []);
    }
    if (method === "bridge.attachment.transfer") {
      const codes = ["scope", "expired", "conflict", "unavailable"] as const;
      return replyWith(() => this.#receiveAttachment(request, line), codes);
    }
    if (method === "bridge.turn.control") {
      return replyWith(() => this.#controlTurn(request, line), ["scope"]);
    }
    if (method === "bridge.subscription.steer") {
      return replyWith(() => this.#steer(request, line), []);
    }
    const family = families.find(({ methods }) => methods.test(method));
    if (family) return this.#askService(family, request, line);
    const mount = context.mounts.get(workspaceId);
    if (!mount) return Promise.resolve(refusal("offline"));
    return replyWith(() => mountRequests.answer(mount, request, line), mountCodes);
  }

  async #askService(
    family: ServiceFamily,
    request: BridgeRequest,
    line: BridgeLine,
  ): Promise<Reply | undefined> {
    const { active } = this.#options;
    const service: RequestService | undefined = this.#options.services()?.[family.service];
    if (!service) return refusal("offline");
    const { requestId, workspaceId } = request;
    const leftMs = this.#timeLeft(request, line);
    const isInPlace = !family.onChannel || workspaceId === this.#channel;
    const isAccepted = isInPlace && leftMs > 0 && leftMs <= family.furthestDeadlineMs;
    // The one that runs will answer.
    if (!isAccepted || active.has(requestId)) return undefined;
    const limits = { ended: line.ended, withinMs: Math.min(leftMs, longestServiceMs) };
    return replyWith(
      () => active.run(requestId, limits, (signal) => service(request, signal)),
      family.explains ? ["scope", "denied", "conflict", "expired", "unavailable"] : [],
    );
  }

  /** None for a lease that isn't the present one. */
  #timeLeft({ leaseId, deadlineMs }: BridgeRequest, line: BridgeLine): number {
    return leaseId === line.leaseId ? deadlineMs - this.#options.context.now() : 0;
  }

  get #channel(): string {
    return channelOf(this.#options.context.deviceId);
  }

  async #receiveAttachment(request: BridgeRequest, line: BridgeLine): Promise<unknown> {
    const { context, mounts, receiveAttachment } = this.#options;
    const { workspaceId, chatId } = request;
    const policy = context.mounts.get(workspaceId)?.record.policy;
    const isAtHome = policy === "local" || policy === "bridge-only";
    const isInPlace = workspaceId === this.#channel || isAtHome;
    if (this.#timeLeft(request, line) <= 0 || !isInPlace) throw new BridgeError("scope");
    if (isAtHome) mounts.bind(workspaceId, chatId);
    return receiveAttachment(request);
  }

  async #controlTurn(request: BridgeRequest, line: BridgeLine): Promise<unknown> {
    const { context, mounts, turns, services } = this.#options;
    const { chatId, turnId, workspaceId, params } = request;
    const { executionRequestId, action, payload } = params;
    const localTurns = services()?.localTurns;
    const isFitting = turnId !== undefined && executionRequestId === turnId;
    if (!localTurns || !isFitting || this.#timeLeft(request, line) <= 0) {
      throw new BridgeError("scope");
    }
    const isRunning = turns.isRunning(chatId, turnId);
    const takesBack = action === "rollback" || action === "checkpoint";
    const root = context.mounts.get(workspaceId)?.record.root;
    const folder = mounts.folderOf(chatId);
    const isInPlace =
      workspaceId === this.#channel
        ? isRunning
        : root !== undefined && (folder === root || (folder === undefined && takesBack));
    const mayAct = takesBack || action === "tasks" || isRunning;
    if (!isInPlace || !mayAct) throw new BridgeError("scope");
    // What the turns themselves refuse isn't a matter of place.
    return localTurns.control(chatId, turnId, textOf(action), payload).catch((error: unknown) => {
      throw new BridgeError("failed", { cause: error });
    });
  }

  async #steer(request: BridgeRequest, line: BridgeLine): Promise<unknown> {
    const { chatId, turnId, params } = request;
    if (this.#timeLeft(request, line) <= 0) throw new BridgeError("failed");
    const { subscriptionRequestId, text } = params;
    return this.#options.turns.steer(
      textOf(subscriptionRequestId),
      { chatId, turnId },
      textOf(text),
    );
  }
}

const mountCodes = ["scope", "conflict", "denied", "expired", "unavailable", "offline"] as const;

type Reply = { ok: true; result: unknown } | { ok: false; error: BridgeErrorCode };

const refusal = (error: BridgeErrorCode): Reply => ({ ok: false, error });

/** Of the reasons of a failure, the service hears only those in `codes`. */
async function replyWith(
  work: () => Promise<unknown>,
  codes: readonly BridgeErrorCode[],
): Promise<Reply> {
  try {
    return { ok: true, result: await work() };
  } catch (error) {
    const code = bridgeErrorCodes.find(
      (name) => error instanceof BridgeError && error.code === name,
    );
    return refusal(code && codes.includes(code) ? code : "failed");
  }
}
