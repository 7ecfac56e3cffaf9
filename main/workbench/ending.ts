import type { TurnRecord } from "@zundra/protocol/records/turn";
import { settlesWithin } from "@zundra/system/limits";
import type { ChatReports } from "./chats/chat-reports.ts";
import type { ChatStore } from "./chats/chat-store.ts";
import type { CheckpointStore } from "./checkpoints/checkpoint-store.ts";
import { isNativeAgent } from "./contracts/chat-routing.ts";
import { closedFor, type InferenceGate } from "./inference-gate.ts";
import type { Turns } from "./turns/turns.ts";
import type { UsageStore } from "./usage/usage-store.ts";

/** An agent that needs longer to end its turn is ended with it. */
const turnEndMs = 5000;

/** What a family has to do when everything ends. It serves on afterwards. */
export interface FamilyEnd {
  /** Sends no messages by itself any more. Called first; must not fail. */
  hold?: () => void;
  /** The same for what the program's Google key pays. */
  holdInference?: () => void;
  /** What was held back goes on. */
  resume?: () => void;
  /** Settles when nothing of it runs any more. The turns that used it have ended. */
  stop?: () => Promise<unknown>;
  /** The same for what the program's Google key pays. */
  stopInference?: () => Promise<unknown>;
  /** The same for what the user's AI plan with Google pays. */
  stopSubscription?: () => Promise<unknown>;
}

export interface EndingOptions {
  gate: InferenceGate;
  turns: Turns;
  reports: ChatReports;
  checkpoints: CheckpointStore;
  store: ChatStore;
  usage: UsageStore;
}

/** Ends everything that is at work, or what runs on Google's side alone. The Workbench serves on afterwards. */
export class Ending {
  readonly #options: EndingOptions;
  readonly #families: FamilyEnd[] = [];
  #stopping: Promise<void> | undefined;
  #stoppingInference: Promise<void> | undefined;

  constructor(options: EndingOptions) {
    this.#options = options;
  }

  add(family: FamilyEnd): void {
    this.#families.push(family);
  }

  /**
   * Settles when nothing runs any more and every history is on disk. Then fails with what didn't stop cleanly.
   * `withProgram`: the chats say that this is why their turns were stopped.
   */
  stop({ withProgram = false } = {}): Promise<void> {
    if (withProgram) this.#options.turns.noteEndOfProgram();
    this.#stopping ??= this.#stop().finally(() => (this.#stopping = undefined));
    return this.#stopping;
  }

  /** For a changed key: ends what was paid with the old one. Turns on the user's own accounts go on. */
  stopInference(): Promise<void> {
    if (this.#stopping) return this.#stopping;
    this.#stoppingInference ??= this.#stopInference().finally(
      () => (this.#stoppingInference = undefined),
    );
    return this.#stoppingInference;
  }

  /** Before the Google account is disconnected whose plan has paid. Everything else goes on. */
  async stopSubscription(): Promise<void> {
    const { turns } = this.#options;
    const ends = this.#families.map(({ stopSubscription }) => stopSubscription?.());
    const failures = await failuresOf(ends);
    await settlesWithin(turns.stopAll(isOnSubscription), turnEndMs);
    throwAll(failures, "One or more Google AI subscription requests failed to stop cleanly.");
  }

  /** Somebody has signed in, or there is another key: what was held back goes on. */
  refreshCredentials(): void {
    for (const { resume } of this.#families) resume?.();
  }

  async #stop(): Promise<void> {
    const { gate, turns, reports, checkpoints, store, usage } = this.#options;
    const reopen = [gate.close(closedFor.theEnd), turns.close()];
    try {
      for (const { hold } of this.#families) hold?.();
      await this.#stoppingInference?.catch(() => undefined);
      await settlesWithin(turns.stopAll(isAny), turnEndMs);
      const failures = await failuresOf(this.#families.map(({ stop }) => stop?.()));
      // Whoever could not end a turn is gone by now.
      await turns.abandon(isAny);
      turns.leaveAgents();
      reports.stop();
      await checkpoints.stop();
      failures.push(...(await failuresOf([store.flush(), usage.flush()])));
      throwAll(failures, "One or more agent runtimes failed to stop cleanly.");
    } finally {
      for (const open of reopen) open();
    }
  }

  async #stopInference(): Promise<void> {
    const { gate, turns, store } = this.#options;
    const reopen = gate.close();
    try {
      for (const { holdInference } of this.#families) holdInference?.();
      await settlesWithin(turns.stopAll(isPaidByKey), turnEndMs);
      const ends = this.#families.map(({ stopInference }) => stopInference?.());
      const failures = await failuresOf(ends);
      await turns.abandon(isPaidByKey);
      failures.push(...(await failuresOf([store.flush()])));
      throwAll(failures, "One or more Google inference runtimes failed to stop cleanly.");
    } finally {
      reopen();
    }
  }
}

const isAny = () => true;

const isOnSubscription = (turn: TurnRecord) => turn.billingSource === "google-subscription";

const isPaidByKey = (turn: TurnRecord) => !isNativeAgent(turn) && !isOnSubscription(turn);

async function failuresOf(ends: (Promise<unknown> | undefined)[]): Promise<unknown[]> {
  const results = await Promise.allSettled(ends.flatMap((end) => end ?? []));
  return results.flatMap((result) => (result.status === "rejected" ? [result.reason] : []));
}

function throwAll(failures: readonly unknown[], message: string): void {
  if (failures.length > 0) throw new AggregateError(failures, message);
}
