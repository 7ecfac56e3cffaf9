import type { ServiceTime } from "../transport/service-time.ts";
import type { Line } from "../transport/line.ts";
import { readStrictly } from "../transport/read-strictly.ts";
import { WrongRequest } from "../transport/refusal.ts";
import type { DeviceMessage, Registration, TurnEvent } from "./device-messages.ts";
import { DeviceTurn, type TurnStart } from "./device-turn.ts";
import { failuresOf, results, type BridgeMethod } from "./results.ts";

type Message<Type extends DeviceMessage["type"]> = Extract<DeviceMessage, { type: Type }>;
type Result = Message<"bridge.result">;
export type Approval = Message<"bridge.approval.request">;

/** Where a request belongs, and whatever else it carries. Nothing is checked, so that tests can lie. */
export interface RequestOptions {
  requestId?: string;
  workspaceId?: string;
  leaseId?: string;
  chatId?: string;
  turnId?: string;
  deadlineMs?: number;
  permission?: string;
  cloudApproved?: boolean;
}

interface Waiting {
  sent: Record<string, unknown>;
  method: BridgeMethod;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

const requestLifeMs = 60_000;
const leaseLifeMs = 60_000;

/** A device that is connected: the service asks, and the device answers. */
export class Bridge {
  leaseId = "";
  /** What the device last said of itself. */
  description: Registration;
  readonly approvals = new Map<string, Approval>();
  readonly line: Line;
  readonly #time: ServiceTime;
  /** All that were given on this line, and the newest that the device has used. */
  readonly #leases: string[] = [];
  #usedLease = 0;
  /** By the id of the request. One that is sent twice is answered twice. */
  readonly #waiting = new Map<string, Waiting[]>();
  readonly #turns = new Map<string, DeviceTurn>();
  #stopLease: (() => void) | undefined;

  constructor(line: Line, time: ServiceTime, description: Registration) {
    this.line = line;
    this.#time = time;
    this.description = description;
  }

  get deviceId(): string {
    return this.description.deviceId;
  }

  /** Where requests to the device itself go, not to one of its folders. */
  get channel(): string {
    return `ws_device_${this.deviceId}`;
  }

  /** Gives a new lease; the earlier ones are over, but messages may still be under way. */
  register(description: Registration): void {
    this.description = description;
    this.leaseId = `lease_${crypto.randomUUID()}`;
    this.#leases.push(this.leaseId);
    this.#keep();
    const { workspaceId } = description;
    this.send({ type: "bridge.registered", workspaceId, leaseId: this.leaseId });
  }

  send(message: { readonly type: string; readonly [more: string]: unknown }): void {
    this.line.send(message);
  }

  /** Settles with the device's result, or fails with its code. */
  request(
    method: BridgeMethod,
    params: Record<string, unknown> = {},
    options: RequestOptions = {},
  ): Promise<unknown> {
    const sent = {
      requestId: crypto.randomUUID() as string,
      workspaceId: this.description.mounts[0]?.workspaceId ?? this.channel,
      leaseId: this.leaseId,
      chatId: "chat",
      deadlineMs: this.#time.now() + requestLifeMs,
      ...options,
    };
    return new Promise((resolve, reject) => {
      const others = this.#waiting.get(sent.requestId) ?? [];
      this.#waiting.set(sent.requestId, [...others, { sent, method, resolve, reject }]);
      this.send({ type: "bridge.request", ...sent, method, params });
    });
  }

  /** Lets the device work on a turn. `fields` are those of the message, beside its ids. */
  startTurn(
    type: TurnStart["type"],
    fields: { chatId: string; turnId: string; [more: string]: unknown },
    heard?: (event: TurnEvent) => void,
  ): DeviceTurn {
    const requestId = crypto.randomUUID();
    const turn = new DeviceTurn(requestId, { type, turnId: fields.turnId }, heard);
    this.#turns.set(requestId, turn);
    const deadlineMs = this.#time.now() + 25 * requestLifeMs;
    const { leaseId, channel: workspaceId } = this;
    this.send({ type, requestId, leaseId, workspaceId, deadlineMs, ...fields });
    return turn;
  }

  cancelTurn(requestId: string, turnId: string): void {
    this.send({ type: "bridge.subscription.cancel", requestId, leaseId: this.leaseId, turnId });
  }

  approve(approvalId: string, approved: boolean): void {
    this.approvals.delete(approvalId);
    const { leaseId } = this;
    this.send({ type: "bridge.approval.response", leaseId, approvalId, approved });
  }

  /** Takes a message that belongs to the lease. */
  hear(message: Exclude<DeviceMessage, Registration>): void {
    const lease = this.#leases.indexOf(message.leaseId);
    // What was asked under an earlier lease, or a false one, is answered under it.
    if (lease < 0 && message.type !== "bridge.result") {
      throw new WrongRequest("this lease was never given");
    }
    const isAnswer = ["bridge.result", "bridge.subscription.event"].includes(message.type);
    if (!isAnswer && lease < this.#usedLease) throw new WrongRequest("this lease is over");
    if (!isAnswer) this.#usedLease = lease;
    const about = "notice" in message ? message.notice : message;
    if ("deviceId" in about && about.deviceId !== this.deviceId) {
      throw new WrongRequest("the lease belongs to another device");
    }
    switch (message.type) {
      case "bridge.heartbeat":
        this.#keep();
        break;
      case "bridge.mounts": {
        const { capabilities, mounts, subscriptionEmail, nativeAgents } = message;
        const agents = nativeAgents && { nativeAgents };
        const email = { subscriptionEmail: subscriptionEmail ?? undefined };
        this.description = { ...this.description, capabilities, mounts, ...email, ...agents };
        break;
      }
      case "bridge.result":
        this.#settle(message);
        break;
      case "bridge.subscription.event": {
        const turn = this.#turns.get(message.requestId);
        if (!turn) throw new WrongRequest("nobody has started this turn");
        turn.hear(message);
        break;
      }
      case "bridge.approval.request":
        this.approvals.set(message.approvalId, message);
    }
  }

  /** All that hung on the connection is over. */
  end(): void {
    this.#stopLease?.();
    for (const { reject } of [...this.#waiting.values()].flat()) {
      reject(new Error("The device has gone."));
    }
    this.#waiting.clear();
  }

  cut(): void {
    this.line.cut();
  }

  #settle(result: Result): void {
    const [waiting, ...others] = this.#waiting.get(result.requestId) ?? [];
    if (!waiting) throw new WrongRequest("nobody waits for this result");
    const { sent, method, resolve, reject } = waiting;
    for (const name of ["workspaceId", "leaseId", "chatId", "turnId", "deadlineMs"] as const) {
      if (result[name] !== sent[name]) throw new WrongRequest(`the result has another ${name}`);
    }
    if (result.ok) resolve(readStrictly(results[method], result.result));
    else if (failuresOf(method).includes(result.error)) reject(new Error(result.error));
    else throw new WrongRequest(`${method} never fails with "${result.error}"`);
    if (others.length > 0) this.#waiting.set(result.requestId, others);
    else this.#waiting.delete(result.requestId);
  }

  /** Without a heartbeat the lease ends. */
  #keep(): void {
    this.#stopLease?.();
    this.#stopLease = this.#time.after(leaseLifeMs, () => this.line.close(1001, "lease"));
  }
}
