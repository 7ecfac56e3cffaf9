import { availableParallelism } from "node:os";
import { Worker } from "node:worker_threads";
import { emptyVisit, type SearchOrder, type Visit, type VisitOrder } from "./folder-visit.ts";
import script from "./search-thread.ts?script";

/** More threads would only wait for each other. */
const mostThreads = Math.max(1, Math.min(4, availableParallelism() - 1));
/** How long a thread may take to finish its file when a search is over. */
const patienceMs = 250;
/** People search again and again, and to start threads takes longer than to search. */
const idleMs = 60_000;

interface Task {
  order: VisitOrder;
  settle: (visit: Visit) => void;
}

/**
 * Threads that list, read and search files, so that neither a large folder nor a slow expression holds
 * up the program. They end when nobody has searched for a while.
 */
export class SearchThreads {
  readonly #idle = new Set<Worker>();
  readonly #busy = new Map<Worker, Task>();
  #waiting: Task[] = [];
  #idleTimer: NodeJS.Timeout | undefined;

  visit(order: VisitOrder): Promise<Visit> {
    return new Promise((settle) => {
      this.#waiting.push({ order, settle });
      if (order.search.over[0]) this.endSearch(order.search);
      else this.#assign();
    });
  }

  /** Ends all work for a search. What was not visited by then counts as unreadable. */
  endSearch(search: SearchOrder): void {
    Atomics.store(search.over, 0, 1);
    const isPartOfIt = ({ order }: Task) => order.search === search;
    for (const task of this.#waiting.filter(isPartOfIt)) giveUp(task);
    this.#waiting = this.#waiting.filter((task) => !isPartOfIt(task));
    const working = [...this.#busy].filter(([, task]) => isPartOfIt(task));
    if (working.length === 0) return;
    setTimeout(() => {
      for (const [thread, task] of working) if (this.#busy.get(thread) === task) this.#end(thread);
    }, patienceMs).unref();
  }

  close(): void {
    clearTimeout(this.#idleTimer);
    for (const task of this.#waiting.splice(0)) giveUp(task);
    for (const thread of [...this.#idle, ...this.#busy.keys()]) this.#end(thread);
  }

  #assign(): void {
    clearTimeout(this.#idleTimer);
    while (this.#waiting.length > 0) {
      const [idle] = this.#idle;
      if (!idle && this.#busy.size >= mostThreads) return;
      const thread = idle ?? this.#start();
      const task = this.#waiting.shift()!;
      this.#idle.delete(thread);
      this.#busy.set(thread, task);
      thread.ref();
      thread.postMessage(task.order, []);
    }
    if (this.#busy.size === 0) this.#idleTimer = setTimeout(() => this.close(), idleMs).unref();
  }

  #start(): Worker {
    const thread = new Worker(script, { eval: true });
    thread.on("message", (visit: Visit) => {
      const task = this.#busy.get(thread);
      // It was ended while its answer was on the way.
      if (!task) return;
      task.settle(visit);
      this.#busy.delete(thread);
      this.#idle.add(thread);
      thread.unref();
      this.#assign();
    });
    thread.on("error", () => this.#end(thread));
    return thread;
  }

  #end(thread: Worker): void {
    const task = this.#busy.get(thread);
    this.#busy.delete(thread);
    this.#idle.delete(thread);
    void thread.terminate();
    if (task) giveUp(task);
    if (this.#waiting.length > 0) this.#assign();
  }
}

function giveUp(task: Task): void {
  task.settle({ ...emptyVisit(), isPartial: true });
}
