import { WrongRequest } from "../transport/refusal.ts";
import type { TurnEvent } from "./device-messages.ts";

/** With what a turn begins. Only those that a subscription pays for are told while they are said. */
export interface TurnStart {
  type: "bridge.turn.start" | "bridge.subscription.turn";
  turnId: string;
}

type End = Extract<TurnEvent, { kind: "done" | "error" }>;

/** A turn that a device works on, as it tells of it. */
export class DeviceTurn {
  readonly requestId: string;
  readonly #start: TurnStart;
  readonly events: TurnEvent[] = [];
  /** How it ended; never, where the connection was lost. */
  readonly ended: Promise<End>;
  #end!: (end: End) => void;
  #isOver = false;
  readonly #heard: ((event: TurnEvent) => void) | undefined;

  constructor(requestId: string, start: TurnStart, heard?: (event: TurnEvent) => void) {
    this.requestId = requestId;
    this.#start = start;
    this.#heard = heard;
    this.ended = new Promise((resolve) => {
      this.#end = resolve;
    });
  }

  /** What was said, in all. */
  get text(): string {
    return this.events.map((event) => (event.kind === "delta" ? event.text : "")).join("");
  }

  hear(event: TurnEvent): void {
    const { type, turnId } = this.#start;
    if (this.#isOver) throw new WrongRequest("nothing comes after a turn's end");
    if (event.turnId !== turnId) throw new WrongRequest("the event belongs to another turn");
    const isWhole =
      event.kind === "done" ? event.text !== undefined : ["item", "error"].includes(event.kind);
    if (type === "bridge.turn.start" && !isWhole) {
      throw new WrongRequest("a local turn is told by items, and by its whole text at the end");
    }
    this.events.push(event);
    this.#heard?.(event);
    if (event.kind !== "done" && event.kind !== "error") return;
    this.#isOver = true;
    this.#end(event);
  }
}
