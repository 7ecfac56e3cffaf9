import { WrongRequest } from "../transport/refusal.ts";
import type { TurnEvent } from "./device-messages.ts";

type End = Extract<TurnEvent, { kind: "done" | "error" }>;

/** A turn that a device works on, as it tells of it. */
export class DeviceTurn {
  readonly requestId: string;
  readonly events: TurnEvent[] = [];
  /** How it ended; never, where the connection was lost. */
  readonly ended: Promise<End>;
  #end!: (end: End) => void;
  #isOver = false;
  readonly #heard: ((event: TurnEvent) => void) | undefined;

  constructor(requestId: string, heard?: (event: TurnEvent) => void) {
    this.requestId = requestId;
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
    if (this.#isOver) throw new WrongRequest("nothing comes after a turn's end");
    this.events.push(event);
    this.#heard?.(event);
    if (event.kind !== "done" && event.kind !== "error") return;
    this.#isOver = true;
    this.#end(event);
  }
}
