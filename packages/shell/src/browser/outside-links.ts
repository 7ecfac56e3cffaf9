import type { Session } from "./connection.ts";

interface NewTab {
  targetId: string;
  url: string;
  openerId?: string;
}

/** What the browser has to hold for this. */
export const outsideDocuments = { urlPattern: "http*", resourceType: "Document" };

/**
 * macOS may give a link that the user has followed in another program to any browser that runs, so also to the one
 * that shows our windows. Such a link goes on to the user's own, before anything of it is fetched: many are good for
 * one time only.
 */
export class OutsideLinks {
  readonly #open: (address: string) => void;
  readonly #tabs = new Set<string>();

  constructor(open: (address: string) => void) {
    this.#open = open;
  }

  /** Of a tab that isn't ours. One that a page opens has no address yet, which may be nobody else's business. */
  take({ targetId, url, openerId }: NewTab): void {
    if (openerId !== undefined || !/^https?:/.test(url)) return;
    this.#tabs.add(targetId);
    this.#open(url);
  }

  /** A tab whose link has gone on waits for its end; documents in our windows load. */
  answer(browser: Session, { requestId, frameId }: Record<string, unknown>): void {
    const isOurs = !this.#tabs.has(String(frameId));
    if (isOurs) browser.tell("Fetch.continueRequest", { requestId });
  }
}
