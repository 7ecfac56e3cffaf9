import type { RuntimeSetup } from "@zundra/protocol/records/agents";

/** Whether our own engine is there and works, as far as anybody has looked. */
export class PrimaryRuntime {
  readonly #inspect: () => Promise<RuntimeSetup>;
  readonly #changed: (status: RuntimeSetup) => void;
  #status: RuntimeSetup = { phase: "checking", engine: "zundra-acp" };
  #verifying: Promise<RuntimeSetup> | undefined;

  constructor(inspect: () => Promise<RuntimeSetup>, changed: (status: RuntimeSetup) => void) {
    this.#inspect = inspect;
    this.#changed = changed;
  }

  get status(): RuntimeSetup {
    return this.#status;
  }

  /** Never fails. Whoever asks while it looks gets the same answer. */
  verifyPrimaryRuntime(): Promise<RuntimeSetup> {
    this.#verifying ??= this.#verify().finally(() => {
      this.#verifying = undefined;
    });
    return this.#verifying;
  }

  async #verify(): Promise<RuntimeSetup> {
    this.#publish({ phase: "checking", engine: "zundra-acp" });
    const error = "The Zundra runtime could not be verified.";
    const failed: RuntimeSetup = { phase: "failed", engine: "zundra-acp", error };
    return this.#publish(await this.#inspect().catch(() => failed));
  }

  #publish(status: RuntimeSetup): RuntimeSetup {
    this.#status = status;
    this.#changed(status);
    return status;
  }
}
