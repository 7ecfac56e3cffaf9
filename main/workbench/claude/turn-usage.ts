type Counts = Record<string, unknown>;

const counters = [
  "input_tokens",
  "cache_read_input_tokens",
  "cache_creation_input_tokens",
  "output_tokens",
];

/** What the chat's own agent has used in a turn. */
export class TurnUsage {
  /** Of all steps but the last. */
  #steps: Counts = {};
  #step: Counts = {};
  /** As the tool counts it, once it has. */
  #total: Counts | undefined;

  /** What was used so far, also of a turn that was stopped. */
  get report(): Counts | undefined {
    const last = hasTokens(this.#step) && { last: this.#step };
    const total = this.#total ?? sum(this.#steps, this.#step);
    return hasTokens(total) || last ? { ...total, ...last } : undefined;
  }

  beginStep(usage: Counts): void {
    this.#steps = sum(this.#steps, this.#step);
    this.#step = { ...usage };
  }

  changeStep(usage: Counts): void {
    if (hasTokens(usage)) this.#step = { ...this.#step, ...usage };
  }

  /** The agent may come to several results, each with its own use. */
  addResult(usage: Counts | undefined): void {
    if (usage) this.#total = { ...usage, ...sum(this.#total ?? {}, usage) };
  }
}

const countOf = (counts: Counts, name: string) => {
  const count = counts[name];
  return typeof count === "number" ? count : 0;
};

const hasTokens = (counts: Counts) => counters.some((name) => countOf(counts, name) > 0);

const sum = (a: Counts, b: Counts): Counts =>
  Object.fromEntries(counters.map((name) => [name, countOf(a, name) + countOf(b, name)]));
