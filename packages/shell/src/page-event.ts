import type { ToBridge } from "./in-page/messages.ts";
import { pack } from "./in-page/packed-values.ts";

/** An event for pages. It's written as text once, however many of them get it. */
export class PageEvent {
  readonly channel: string;
  readonly payload: readonly unknown[];
  #text: string | undefined;

  constructor(channel: string, payload: readonly unknown[]) {
    this.channel = channel;
    this.payload = payload;
  }

  /** What the pages' bridge gets. Throws where the payload can't be written as JSON. */
  get text(): string {
    const { channel, payload } = this;
    this.#text ??= JSON.stringify({
      kind: "event",
      channel,
      payload: pack(payload),
    } satisfies ToBridge);
    return this.#text;
  }
}
