import { randomUUID } from "node:crypto";
import type { HandoverDecision } from "@zundra/protocol/records/browser";
import type { ComputerHandover } from "@zundra/protocol/records/computer";

interface Waiting {
  record: ComputerHandover;
  decide: (decision: HandoverDecision) => void;
}

/** Steps on the desktop that wait for the user. Nothing ends them by time. Whoever is told of one hears its end, too. */
export class Handovers {
  readonly #tell: (record: ComputerHandover) => void;
  readonly #waiting = new Map<string, Waiting>();

  constructor(tell: (record: ComputerHandover) => void) {
    this.#tell = tell;
  }

  get count(): number {
    return this.#waiting.size;
  }

  /** Asks the user. A step that nobody wants any more is cancelled. */
  ask(
    step: Omit<ComputerHandover, "id">,
    signal: AbortSignal,
  ): Promise<{ id: string; decision: HandoverDecision }> {
    const id = `comp-handover-${randomUUID()}`;
    return new Promise((resolve) => {
      const cancel = () => this.decide(id, "cancel");
      const decide = (decision: HandoverDecision) => {
        signal.removeEventListener("abort", cancel);
        resolve({ id, decision });
      };
      if (signal.aborted) {
        decide("cancel");
        return;
      }
      const record = { ...step, id };
      this.#waiting.set(id, { record, decide });
      signal.addEventListener("abort", cancel);
      this.#tell(record);
    });
  }

  of(chatId: string): ComputerHandover[] {
    return [...this.#waiting.values()]
      .map(({ record }) => record)
      .filter((record) => record.chatId === chatId);
  }

  /** False when nobody waits for it any more. */
  decide(id: string, decision: HandoverDecision): boolean {
    const waiting = this.#waiting.get(id);
    if (!waiting) return false;
    this.#waiting.delete(id);
    waiting.decide(decision);
    this.#tell({ ...waiting.record, resolved: decision });
    return true;
  }

  endTurn(chatId: string, turnId: string): void {
    for (const { id, turnId: waiting } of this.of(chatId)) {
      if (waiting === turnId) this.decide(id, "cancel");
    }
  }
}
