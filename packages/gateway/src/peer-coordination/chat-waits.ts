import { peerBusy, type PeerSession } from "./peer-session.ts";

export interface WaitCallbacks {
  read: (uid: string, chatId: string) => Promise<PeerSession>;
  /** Calls `listener` with the id of each chat that changes, until the function that comes back is called. */
  subscribe: (uid: string, listener: (chatId: string) => void) => () => void;
  /** Calls `callback` once, unless the function that comes back is called before. */
  after: (delayMs: number, callback: () => void) => () => void;
}

export interface Wait {
  uid: string;
  /** The chat that waits. */
  chatId: string;
  /** For these to have ended their turns. */
  chatIds: readonly string[];
  timeoutMs: number;
}

/** A chat that has ended a turn may have the next one waiting. */
const settlingMs = 250;

/** Lets chats wait for each other, but not in a circle. */
export class ChatWaits {
  readonly #callbacks: WaitCallbacks;
  readonly #waits = new Set<Wait>();

  constructor(callbacks: WaitCallbacks) {
    this.#callbacks = callbacks;
  }

  async wait(wait: Wait, signal: AbortSignal) {
    const { uid, chatIds, timeoutMs } = wait;
    const { read, subscribe, after } = this.#callbacks;
    const news = new News();
    let isTimeUp = false;
    const cancelTimeout = after(timeoutMs, () => {
      isTimeUp = true;
      news.arrive();
    });
    const unsubscribe = subscribe(uid, (chatId) => {
      if (chatIds.includes(chatId)) news.arrive();
    });
    const cancel = () => news.arrive();
    signal.addEventListener("abort", cancel);
    this.#waits.add(wait);
    try {
      for (;;) {
        signal.throwIfAborted();
        const sessions = await Promise.all(chatIds.map((chatId) => read(uid, chatId)));
        if (!sessions.some(peerBusy)) return { status: "completed", sessions };
        if (isTimeUp) return { status: "timed_out", sessions };
        if (this.#isCircle(wait)) return { status: "deadlock_cycle_detected", sessions };
        await news.next();
        if (!isTimeUp && !signal.aborted) await new Promise<void>((go) => after(settlingMs, go));
      }
    } finally {
      this.#waits.delete(wait);
      signal.removeEventListener("abort", cancel);
      unsubscribe();
      cancelTimeout();
    }
  }

  /** Whether one of the chats that are waited for waits, itself or through others, for the waiting one. */
  #isCircle({ chatId, chatIds }: Wait): boolean {
    const reached = new Set(chatIds);
    for (const id of reached) {
      for (const wait of this.#waits) {
        if (wait.chatId === id) for (const next of wait.chatIds) reached.add(next);
      }
    }
    return reached.has(chatId);
  }
}

/** Remembers news that arrives while nobody listens. */
class News {
  #isThere = false;
  #tell: (() => void) | undefined;

  arrive(): void {
    this.#isThere = true;
    this.#tell?.();
  }

  async next(): Promise<void> {
    if (!this.#isThere) await new Promise<void>((resolve) => (this.#tell = resolve));
    this.#isThere = false;
  }
}
