export interface TurnReport {
  chatId: string;
  turnId: string;
  status: "completed" | "failed" | "interrupted";
  /** The queued message that the turn delivered. */
  queueId?: string | undefined;
}

type TurnKey = Pick<TurnReport, "chatId" | "turnId">;

const keyOf = ({ chatId, turnId }: TurnKey) => `${chatId}:${turnId}`;
const maximumEarly = 128;
const maximumHandled = 256;

/** Remembers which ends of turns were dealt with, and those that came too early for it. */
export class TurnReports {
  readonly #handled = new Set<string>();
  readonly #early = new Map<string, TurnReport>();

  isHandled(turn: TurnKey): boolean {
    return this.#handled.has(keyOf(turn));
  }

  markHandled(turn: TurnKey): void {
    this.#handled.add(keyOf(turn));
    dropOldest(this.#handled, maximumHandled);
  }

  hold(report: TurnReport): void {
    this.#early.set(keyOf(report), { ...report });
    dropOldest(this.#early, maximumEarly);
  }

  takeHeld(turn: TurnKey): TurnReport | undefined {
    const report = this.#early.get(keyOf(turn));
    this.#early.delete(keyOf(turn));
    return report;
  }
}

function dropOldest(known: Map<string, unknown> | Set<string>, limit: number): void {
  const [oldest] = known.keys();
  if (known.size > limit && oldest !== undefined) known.delete(oldest);
}
