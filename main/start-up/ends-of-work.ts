/** How some service ends its work, as far as each end concerns it. Every function may be called twice. */
export interface WorkEnds {
  /** The Gemini key is changed or taken away: ends what runs on Google's side, and nothing else. */
  key?: () => unknown;
  /** Another account takes the place of this one. Only a chat at work makes everything end. */
  account?: () => unknown;
  /** Nobody is signed in any more: ends everything. */
  signOut?: () => unknown;
}

/** The three ends of work, for all services that work for a user. */
export class EndsOfWork {
  readonly #services: WorkEnds[] = [];

  /** Services end in the order in which they are added. */
  add(...services: readonly WorkEnds[]): void {
    this.#services.push(...services);
  }

  readonly endKeyWork = () => this.#end("key");
  readonly endAccountWork = () => this.#end("account");
  readonly endAllWork = () => this.#end("signOut");

  #end(reason: keyof WorkEnds): Promise<void> {
    return endInOrder(this.#services.map((service) => () => service[reason]?.()));
  }
}

/** One end that fails keeps none of the others from coming; the first failure is told. */
export async function endInOrder(ends: readonly (() => unknown)[]): Promise<void> {
  const failures: unknown[] = [];
  for (const end of ends) {
    try {
      await end();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}
