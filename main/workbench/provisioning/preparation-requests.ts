import { SharedJobs } from "./shared-jobs.ts";

/**
 * What windows ask to have prepared: one run for each agent, shared by all windows that want it. A
 * window withdraws only its own interest; the run ends early when nobody wants it any more.
 */
export class RuntimePreparationRequests<Result> {
  readonly #jobs = new SharedJobs<Result>();

  async prepare(
    agent: string,
    consumer: unknown,
    run: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    for (;;) {
      const job = this.#jobs.open(agent, run);
      if (!job.cancelled) return job.join(consumer);
      await job.settled();
    }
  }

  async cancel(agent: string, consumer: unknown): Promise<void> {
    await this.#jobs.get(agent)?.withdraw(consumer);
  }

  async close(consumer: unknown): Promise<void> {
    await Promise.all(this.#jobs.all().map((job) => job.withdraw(consumer)));
  }
}
