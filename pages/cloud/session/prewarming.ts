import { sessionPath } from "./acknowledgement.ts";
import type { ServiceRequests } from "./service-requests.ts";

const debounce = 400;
const warmTime = 90_000;

/** Lets the service make a chat's machine ready, because the user is about to write. */
export class Prewarming {
  readonly #requests: ServiceRequests;
  readonly #isLocal: (chatId: string) => boolean;
  /** The chat that was warmed last, until it is cold again. */
  #warm: { chatId: string; until: number } | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(requests: ServiceRequests, isLocal: (chatId: string) => boolean) {
    this.#requests = requests;
    this.#isLocal = isLocal;
    requests.signal.addEventListener("abort", () => clearTimeout(this.#timer));
  }

  readonly prewarm = (chatId: string): void => {
    const { signal, isOnline } = this.#requests;
    const isWarm = this.#warm?.chatId === chatId && this.#warm.until > Date.now();
    if (signal.aborted || !isOnline || this.#isLocal(chatId) || isWarm) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#send(chatId), debounce);
  };

  async #send(chatId: string): Promise<void> {
    const warm = { chatId, until: Date.now() + warmTime };
    this.#warm = warm;
    try {
      await this.#requests.request(`${sessionPath(chatId)}/prewarm`, "POST");
    } catch {
      if (this.#warm === warm) this.#warm = undefined;
    }
  }
}
