import { settlesWithin } from "@zundra/system/limits";

/** The tool tells at once which servers it starts. */
const beginningMs = 500;
/** A server that is fetched first may take minutes, and joins the thread later. */
const startingMs = 8_000;

type Servers = ReadonlyMap<string, string>;

/** The user's tool servers in each thread, which starts them for itself. */
export class ThreadServers {
  /** By thread and name: "starting", "ready", "failed" or "cancelled". */
  readonly #states = new Map<string, Map<string, string>>();
  /** What is waited for. Looked at after all news. */
  readonly #awaited = new Map<() => boolean, () => void>();

  hear(threadId: string, { name, status }: Record<string, unknown>): void {
    const servers = this.#states.get(threadId) ?? new Map<string, string>();
    this.#states.set(threadId, servers.set(String(name), String(status)));
    for (const [isTrue, resolve] of this.#awaited) if (isTrue()) resolve();
  }

  /** Settles when the thread has all servers that start in time: a turn has only those that were there before it. */
  async started(threadId: string): Promise<void> {
    if (!(await this.#until(threadId, ({ size }) => size > 0, beginningMs))) return;
    await this.#until(threadId, (servers) => !isStarting(servers), startingMs);
  }

  failed(threadId: string): string[] {
    const servers = this.#states.get(threadId) ?? [];
    return [...servers].flatMap(([name, status]) => (status === "failed" ? name : []));
  }

  /** A thread that is brought back starts them anew. */
  forget(threadId = ""): void {
    this.#states.delete(threadId);
  }

  clear(): void {
    this.#states.clear();
  }

  async #until(threadId: string, isMeant: (servers: Servers) => boolean, limitMs: number) {
    const isTrue = () => isMeant(this.#states.get(threadId) ?? new Map());
    if (isTrue()) return true;
    const truth = new Promise<void>((resolve) => void this.#awaited.set(isTrue, resolve));
    try {
      return await settlesWithin(truth, limitMs);
    } finally {
      this.#awaited.delete(isTrue);
    }
  }
}

const isStarting = (servers: Servers) => [...servers.values()].includes("starting");
