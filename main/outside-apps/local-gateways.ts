import { randomBytes } from "node:crypto";
import type { Server } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";

/** Fixed, so that sessions of outside apps go on when the program has been started again. */
export const GATEWAY_PORT = 8788;
export const CODEX_PORT = 8792;

export interface LocalGatewaysOptions {
  /** Fails with the reason when nobody could pay for what outside apps ask for. */
  checkPayer: () => void;
  createClaude: (token: string) => Server;
  createCodex: (token: string) => Server;
}

/** The two gateways through which outside apps reach Gemini. Only who knows their token is served. */
export class LocalGateways {
  readonly #options: LocalGatewaysOptions;
  #running: { token: string; servers: readonly Server[] } | undefined;

  constructor(options: LocalGatewaysOptions) {
    this.#options = options;
  }

  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  /** Starts both unless they run, and gives their token. */
  async start(): Promise<string> {
    if (this.#running) return this.#running.token;
    const { checkPayer, createClaude, createCodex } = this.#options;
    checkPayer();
    const token = randomBytes(32).toString("base64url");
    const servers = [createClaude(token), createCodex(token)] as const;
    try {
      await listen(servers[0], GATEWAY_PORT);
      await listen(servers[1], CODEX_PORT);
    } catch (error) {
      await Promise.all(servers.map(closeServer));
      throw error;
    }
    this.#running = { token, servers };
    return token;
  }

  async stop(): Promise<void> {
    const { servers = [] } = this.#running ?? {};
    this.#running = undefined;
    await Promise.all(servers.map(closeServer));
  }
}

async function listen(server: Server, port: number): Promise<void> {
  try {
    await listenOnLoopback(server, { port });
  } catch (cause) {
    if ((cause as NodeJS.ErrnoException).code !== "EADDRINUSE") throw cause;
    const reason = `Another program already uses port ${port} of this computer. End it, then try again.`;
    throw new Error(reason, { cause });
  }
}
