import { randomBytes } from "node:crypto";
import type { Server } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";

export interface GatewayPorts {
  claude: number;
  codex: number;
}

/** Fixed, so that sessions of outside apps go on when the program has been started again. */
const fixedPorts: GatewayPorts = { claude: 8788, codex: 8792 };

export interface LocalGatewaysOptions {
  /** Others than the fixed ones; 0 for any that is free. */
  ports?: GatewayPorts | undefined;
  /** Fails with the reason when nobody could pay for what outside apps ask for. */
  checkPayer: () => void;
  createClaude: (token: string) => Server;
  createCodex: (token: string) => Server;
}

/** The two gateways through which outside apps reach Gemini. Only who knows their token is served. */
export class LocalGateways {
  readonly #options: LocalGatewaysOptions;
  #running: { token: string; ports: GatewayPorts; servers: readonly Server[] } | undefined;

  constructor(options: LocalGatewaysOptions) {
    this.#options = options;
  }

  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  get ports(): GatewayPorts {
    return this.#running?.ports ?? this.#options.ports ?? fixedPorts;
  }

  /** Starts both unless they run, and gives their token. */
  async start(): Promise<string> {
    if (this.#running) return this.#running.token;
    const { checkPayer, createClaude, createCodex } = this.#options;
    checkPayer();
    const token = randomBytes(32).toString("base64url");
    const servers = [createClaude(token), createCodex(token)] as const;
    try {
      const claude = await listen(servers[0], this.ports.claude);
      const codex = await listen(servers[1], this.ports.codex);
      this.#running = { token, ports: { claude, codex }, servers };
      return token;
    } catch (error) {
      await Promise.all(servers.map(closeServer));
      throw error;
    }
  }

  async stop(): Promise<void> {
    const { servers = [] } = this.#running ?? {};
    this.#running = undefined;
    await Promise.all(servers.map(closeServer));
  }
}

async function listen(server: Server, port: number): Promise<number> {
  try {
    return await listenOnLoopback(server, { port });
  } catch (cause) {
    if ((cause as NodeJS.ErrnoException).code !== "EADDRINUSE") throw cause;
    const reason = `Another program already uses port ${port} of this computer. End it, then try again.`;
    throw new Error(reason, { cause });
  }
}
