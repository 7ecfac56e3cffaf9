import { randomUUID } from "node:crypto";
import type { Clock } from "@zundra/system/clock";
import type { BridgeLine } from "./bridge-line.ts";

const longestWaitMs = 9 * 60_000;

export interface ApprovalQuestion {
  chatId: string;
  turnId?: string | undefined;
  toolName: string;
  input: unknown;
}

/** Questions that the user answers in the chat, on whichever device they are. */
export class CloudApprovals {
  readonly #clock: Clock;
  readonly #changed: () => void;
  readonly #waiting = new Map<string, (approved: boolean) => void>();

  /** `changed` hears of each question and answer. */
  constructor(clock: Clock, changed: () => void) {
    this.#clock = clock;
    this.#changed = changed;
  }

  get waiting(): number {
    return this.#waiting.size;
  }

  /** False without an answer: when `signal` fires, the line ends, or nobody comes for long. */
  ask(
    line: BridgeLine | undefined,
    question: ApprovalQuestion,
    signal?: AbortSignal,
  ): Promise<boolean> {
    const { promise, resolve } = withResolver();
    if (!line?.leaseId || signal?.aborted) return Promise.resolve(false);
    const approvalId = randomUUID();
    const refuse = () => settle(false);
    const stopTimer = this.#clock.after(longestWaitMs, refuse);
    const ends = [line.ended, ...(signal ? [signal] : [])];
    const settle = (approved: boolean) => {
      this.#waiting.delete(approvalId);
      stopTimer();
      for (const end of ends) end.removeEventListener("abort", refuse);
      resolve(approved);
      this.#changed();
    };
    for (const end of ends) end.addEventListener("abort", refuse);
    this.#waiting.set(approvalId, settle);
    this.#changed();
    line.send({ type: "bridge.approval.request", approvalId, leaseId: line.leaseId, ...question });
    return promise;
  }

  answer(approvalId: string, approved: boolean): void {
    this.#waiting.get(approvalId)?.(approved);
  }
}

function withResolver() {
  let resolve!: (approved: boolean) => void;
  const promise = new Promise<boolean>((settle) => {
    resolve = settle;
  });
  return { promise, resolve };
}
