import { isRecord, recordsIn } from "@zundra/protocol/values";
import type { ZundraAcpConnection } from "../acp/acp-connection.ts";

type Fields = Record<string, unknown>;
export type OptionId = "mode" | "model" | "thought_level";

const words: Readonly<Record<OptionId, string>> = {
  mode: "mode",
  model: "model",
  thought_level: "thinking level",
};

/** What a session of the engine lets one choose: its mode, its model, and how hard that thinks. */
export class SessionOptions {
  readonly #connection: Pick<ZundraAcpConnection, "request">;
  #options: Fields[] = [];

  constructor(connection: Pick<ZundraAcpConnection, "request">) {
    this.#connection = connection;
  }

  /** The engine tells all its options anew. Whatever is no list changes nothing. */
  take(options: unknown): void {
    if (Array.isArray(options)) this.#options = recordsIn(options);
  }

  has(id: OptionId): boolean {
    return this.#find(id) !== undefined;
  }

  current(id: OptionId): unknown {
    return this.#find(id)?.currentValue;
  }

  /** In the engine's order; those of a group stand in its place. */
  values(id: OptionId): string[] {
    const entries = recordsIn(this.#find(id)?.options);
    const all = entries.flatMap((entry) =>
      Array.isArray(entry.options) ? recordsIn(entry.options) : [entry],
    );
    return all.flatMap(({ value }) => (typeof value === "string" ? value : []));
  }

  /** Settles when the engine has confirmed the choice. */
  async select(sessionId: string, id: OptionId, value: string, signal: AbortSignal): Promise<void> {
    if (!this.values(id).includes(value)) {
      throw new Error(`Zundra does not offer the requested ${words[id]}.`);
    }
    if (this.current(id) === value) return;
    const params = { sessionId, configId: id, value };
    const reply = await this.#connection.request("session/set_config_option", params, { signal });
    const options = recordsIn(isRecord(reply) ? reply.configOptions : undefined);
    if (options.find((option) => option.id === id)?.currentValue !== value) {
      throw new Error(`Zundra could not apply the selected ${words[id]}.`);
    }
    this.#options = options;
  }

  #find(id: OptionId): Fields | undefined {
    return this.#options.find((option) => option.id === id);
  }
}
