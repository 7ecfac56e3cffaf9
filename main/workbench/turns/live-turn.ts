import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { CancelledError } from "@zundra/system/limits";
import { WritingTimes } from "../checkpoints/writing-times.ts";
import type { AgentRuntime } from "../contracts/runtime-contract.ts";

/** How a turn ended, as its agent or whoever stopped it tells. */
export interface TurnOutcome {
  status: "completed" | "failed" | "interrupted";
  error?: string | undefined;
}

/** A turn from the moment in which it is saved until its files are on record. */
export class LiveTurn {
  readonly chat: ChatRecord;
  readonly turn: TurnRecord;
  readonly runtime: AgentRuntime;
  /** Settles when everything about the turn is done. Never rejects. */
  readonly ended: Promise<void>;
  /** The agent has the turn, so that only the agent can end it. */
  isWithAgent = false;
  /** How it ended, once that is known. The turn takes no more events then. */
  outcome: TurnOutcome | undefined;
  /** It was stopped to make room for a message: what waited for its end goes on. */
  makesRoom = false;
  /** The state of the chat's folder is on record. */
  isRecorded = false;
  /** When the agent can have written any file. */
  readonly writing = new WritingTimes();
  readonly #start = new AbortController();
  #settle: () => void = () => undefined;

  constructor(chat: ChatRecord, turn: TurnRecord, runtime: AgentRuntime) {
    this.chat = chat;
    this.turn = turn;
    this.runtime = runtime;
    this.ended = new Promise((resolve) => (this.#settle = resolve));
  }

  /** Gives up the start, if it is still under way. */
  giveUp(): void {
    this.#start.abort(new CancelledError("The turn was stopped before it began."));
  }

  throwIfGivenUp(): void {
    this.#start.signal.throwIfAborted();
  }

  /** The same as `work`, but fails at once when the start is given up. */
  async whileStarting<Result>(work: Promise<Result>): Promise<Result> {
    const { signal } = this.#start;
    // Its failure may come when nobody waits any more.
    work.catch(() => undefined);
    signal.throwIfAborted();
    return new Promise<Result>((resolve, reject) => {
      const leave = () => reject(signal.reason as Error);
      signal.addEventListener("abort", leave, { once: true });
      work.then(resolve, reject).finally(() => signal.removeEventListener("abort", leave));
    });
  }

  settle(): void {
    this.#settle();
  }
}
