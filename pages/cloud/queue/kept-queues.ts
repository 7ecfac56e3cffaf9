import type { QueuedMessage, QueuePauseReason, QueueState } from "@zundra/protocol/records/queue";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";

/** A chat's waiting messages as this computer keeps them. */
export interface KeptQueue {
  items: readonly QueuedMessage[];
  paused: boolean;
  pauseReason: QueuePauseReason | null;
  /** The service has them; these are for the time without a network. */
  isAtService?: boolean;
}

type Stored = Record<string, KeptQueue>;

const name = "messageQueues";

export const emptyQueue: KeptQueue = { items: [], paused: false, pauseReason: null };

export const stateOf = (chatId: string, { items, paused, pauseReason }: KeptQueue): QueueState => ({
  chatId,
  items: [...items],
  armed: !paused,
  paused,
  pauseReason,
});

/** What waits, by chat. Each change touches the queue of its chat alone: all windows share them. */
export class KeptQueues {
  readonly #context: Pick<FacadeContext, "emit" | "synced" | "unavailable">;
  readonly #account: CloudAccount;
  #queues = new Map<string, KeptQueue>();
  /** Resolves when they were read; never rejects. */
  readonly ready: Promise<void>;

  constructor(
    context: Pick<FacadeContext, "emit" | "synced" | "unavailable">,
    account: CloudAccount,
  ) {
    this.#context = context;
    this.#account = account;
    this.ready = this.#restore();
  }

  get(chatId: string): KeptQueue {
    return this.#queues.get(chatId) ?? emptyQueue;
  }

  /** The queue of this computer that has the message. */
  find(id: string): { chatId: string; queue: KeptQueue; item: QueuedMessage } | undefined {
    for (const [chatId, queue] of this.#queues) {
      const item = queue.items.find((each) => each.id === id);
      if (item && !queue.isAtService) return { chatId, queue, item };
    }
    return undefined;
  }

  /** Rejects when it can't be kept. The page knows it all the same. */
  async change(chatId: string, queue: KeptQueue): Promise<void> {
    this.#queues.set(chatId, queue);
    if (!queue.isAtService) {
      this.#context.emit({ type: "queue-updated", chatId, state: stateOf(chatId, queue) });
    }
    const source = `queue-cache:${chatId}`;
    try {
      const cache = await this.#account.client.cache;
      await cache.mutateMetadata<Stored>(name, {}, (stored) => {
        if (queue.items.length > 0) stored[chatId] = queue;
        else delete stored[chatId];
      });
      if (this.#account.isCurrent()) this.#context.synced(source);
    } catch (error) {
      if (this.#account.isCurrent()) {
        this.#context.unavailable(source, "Queued messages could not be saved.");
      }
      throw error;
    }
  }

  async #restore(): Promise<void> {
    try {
      const cache = await this.#account.client.cache;
      const stored = ((await cache.metadata(name)) as Stored | undefined) ?? {};
      if (!this.#account.isCurrent()) return;
      for (const [chatId, queue] of Object.entries(stored)) {
        const items = queue.items.map((item) => ({ ...item, status: "queued" as const }));
        // Nobody expects that an old message goes out when the program starts.
        const paused = { paused: true, pauseReason: "restarted" as const };
        this.#queues.set(chatId, { ...queue, items, ...(!queue.isAtService && paused) });
      }
    } catch {
      this.#context.unavailable("queue-cache", "Queued messages could not be restored.");
    }
  }
}
