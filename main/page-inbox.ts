import type { EventArguments, EventChannel } from "@zundra/protocol/page-api/types";
import type { PageContents } from "@zundra/shell/desktop-shell";

/**
 * Keeps what a page must not miss until it listens. A page that has loaded doesn't listen yet: it fetches
 * its scripts, and subscribes before it tells that it is drawn.
 */
export class PageInbox {
  readonly #contents: PageContents;
  readonly #waiting: (() => void)[] = [];
  #isListening = false;

  constructor(contents: PageContents) {
    this.#contents = contents;
    const leave = () => {
      this.#isListening = false;
    };
    contents.onLoadStarted(leave);
    contents.onGone(leave);
  }

  /** The page is drawn. */
  pageReady(): void {
    this.#isListening = true;
    for (const send of this.#waiting.splice(0)) send();
  }

  send<Channel extends EventChannel>(channel: Channel, ...payload: EventArguments<Channel>): void {
    const send = () => this.#contents.send(channel, ...payload);
    if (this.#isListening) send();
    else this.#waiting.push(send);
  }
}
