import { randomUUID } from "node:crypto";
import type { Server } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import type { InferenceGate } from "../inference-gate.ts";

export interface ClaudeGatewayOptions {
  gate: InferenceGate;
  /** Not yet listening; it takes requests that show `token`. */
  create: (token: string) => Server;
}

/** The road to Gemini, opened by the first turn that needs it. */
export class ClaudeGateway {
  readonly token: string = randomUUID();
  readonly #options: ClaudeGatewayOptions;
  #open: Promise<{ server: Server; address: string }> | undefined;

  constructor(options: ClaudeGatewayOptions) {
    this.#options = options;
  }

  /** Gives the gateway's address. */
  async start(): Promise<string> {
    const { gate } = this.#options;
    const { generation } = gate;
    gate.assertInferenceAvailable();
    this.#open ??= this.#listen();
    const { address } = await this.#open;
    gate.assertInferenceAvailable(generation);
    return address;
  }

  /** Can be called twice; `start` then opens it anew. */
  async stop(): Promise<void> {
    const open = this.#open;
    this.#open = undefined;
    const listening = await open?.catch(() => undefined);
    if (listening) await closeServer(listening.server);
  }

  async #listen() {
    const server = this.#options.create(this.token);
    try {
      const port = await listenOnLoopback(server);
      return { server, address: `http://127.0.0.1:${port}` };
    } catch (error) {
      this.#open = undefined;
      throw error;
    }
  }
}
