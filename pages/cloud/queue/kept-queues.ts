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

/** The same without what the service has. */
export const ownOf = (queue: KeptQueue): KeptQueue => (queue.isAtService ? emptyQueue : queue);

export const pausedQueue = ({ items }: KeptQueue, pauseReason: QueuePauseReason): KeptQueue => ({
  items: items.map((item) => ({ ...item, status: "queued" })),
  paused: true,
  pauseReason,
});

const windowLocks = (uid: string) => `zundra-queues-${uid}:`;

/**
 * What waits, by chat. All windows of the account share it: each change begins with what is stored, and the others hear
 * of it.
 */
export class KeptQueues {
  readonly #context: Pick<FacadeContext, "emit" | "synced" | "unavailable">;
  readonly #account: CloudAccount;
  readonly #windows: BroadcastChannel;
  #queues = new Map<string, KeptQueue>();
  /** Resolves when they were read; never rejects. */
  readonly ready: Promise<void>;

  constructor(
    context: Pick<FacadeContext, "emit" | "synced" | "unavailable">,
    account: CloudAccount,
  ) {
    this.#context = context;
    this.#account = account;
    this.#windows = new BroadcastChannel(windowLocks(account.uid));
    this.#windows.addEventListener("message", ({ data }) => {
      // What can't be read now is read with the next change.
      this.read(data as string).catch(() => undefined);
    });
    account.onEnd(() => this.#windows.close());
    this.ready = this.#restore();
  }

  get(chatId: string): KeptQueue {
    return this.#queues.get(chatId) ?? emptyQueue;
  }

  /** With what other windows have changed. */
  async read(chatId: string): Promise<KeptQueue> {
    const { [chatId]: queue = emptyQueue } = await this.#stored();
    if (this.#account.isCurrent()) this.#show(chatId, queue);
    return queue;
  }

  /** Of all the account's windows, one at a time sends what waits for a chat. */
  async alone(chatId: string, work: () => Promise<void>): Promise<void> {
    await navigator.locks.request(`zundra-queue-${this.#account.uid}-${chatId}`, {}, async () => {
      this.#account.ensureCurrent();
      await work();
    });
  }

  /** The queue of this computer that has the message. */
  find(id: string): { chatId: string; queue: KeptQueue; item: QueuedMessage } | undefined {
    for (const [chatId, queue] of this.#queues) {
      const item = queue.items.find((each) => each.id === id);
      if (item && !queue.isAtService) return { chatId, queue, item };
    }
    return undefined;
  }

  /**
   * Rejects when it can't be kept; the page knows it all the same. What `work` throws changes nothing, and neither does
   * the queue that it was given.
   */
  async change(chatId: string, work: (queue: KeptQueue) => KeptQueue): Promise<KeptQueue> {
    const source = `queue-cache:${chatId}`;
    const done: { queue?: KeptQueue; isNew?: boolean; refusal?: unknown } = {};
    const changeStored = (stored: Stored) => {
      const before = stored[chatId] ?? emptyQueue;
      try {
        const queue = work(before);
        Object.assign(done, { queue, isNew: queue !== before });
        if (queue.items.length > 0 || queue.paused) stored[chatId] = queue;
        else delete stored[chatId];
      } catch (refusal) {
        done.refusal = refusal;
      }
    };
    try {
      const cache = await this.#account.client.cache;
      await cache.mutateMetadata(name, {}, changeStored, { strict: true });
    } catch (error) {
      if (this.#account.isCurrent()) {
        this.#context.unavailable(source, "Queued messages could not be saved.");
        this.#show(chatId, work(this.get(chatId)));
      }
      throw error;
    }
    const { queue, isNew, refusal } = done;
    if (!queue) throw refusal;
    if (this.#account.isCurrent()) {
      this.#context.synced(source);
      this.#show(chatId, queue);
      // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has none
      if (isNew) this.#windows.postMessage(chatId);
    }
    return queue;
  }

  /** Of a queue of the service. What only this computer has stays until it is there. */
  keepCopy({ chatId, items, paused, pauseReason }: QueueState): void {
    const known = this.get(chatId);
    const isNothing = known.items.length === 0 && items.length === 0;
    if (isNothing || ownOf(known).items.length > 0) return;
    const copy = { items, paused, pauseReason, isAtService: true };
    this.#queues.set(chatId, copy);
    this.change(chatId, (queue) => (ownOf(queue).items.length > 0 ? queue : copy)).catch(
      () => undefined,
    );
  }

  #show(chatId: string, queue: KeptQueue): void {
    const before = this.get(chatId);
    this.#queues.set(chatId, queue);
    if (queue.isAtService || JSON.stringify(queue) === JSON.stringify(before)) return;
    this.#context.emit({ type: "queue-updated", chatId, state: stateOf(chatId, queue) });
  }

  async #stored(): Promise<Stored> {
    const cache = await this.#account.client.cache;
    return ((await cache.metadata(name)) as Stored | undefined) ?? {};
  }

  async #restore(): Promise<void> {
    try {
      await this.#joinWindows();
      const stored = await this.#stored();
      if (!this.#account.isCurrent()) return;
      this.#queues = new Map([...Object.entries(stored), ...this.#queues]);
    } catch {
      if (!this.#account.isCurrent()) return;
      this.#context.unavailable("queue-cache", "Queued messages could not be restored.");
    }
  }

  /** The first window of the account finds what an earlier start has left. */
  async #joinWindows(): Promise<void> {
    const { locks } = navigator;
    const lock = windowLocks(this.#account.uid);
    await locks.request(lock, {}, async () => {
      const { held = [] } = await locks.query();
      const isFirst = !held.some((other) => other.name !== lock && other.name?.startsWith(lock));
      if (isFirst) await this.#pauseAll();
      await new Promise<void>((resolve, reject) => {
        const untilTheEnd = () => {
          resolve();
          return new Promise<void>((end) => this.#account.onEnd(end));
        };
        locks.request(lock + crypto.randomUUID(), {}, untilTheEnd).catch(reject);
      });
    });
  }

  /** Nobody expects that an old message goes out when the program starts. */
  async #pauseAll(): Promise<void> {
    const cache = await this.#account.client.cache;
    await cache.mutateMetadata<Stored>(name, {}, (stored) => {
      for (const [chatId, queue] of Object.entries(stored)) {
        if (queue.isAtService) continue;
        if (queue.items.length > 0) stored[chatId] = pausedQueue(queue, "restarted");
        else delete stored[chatId];
      }
    });
  }
}
