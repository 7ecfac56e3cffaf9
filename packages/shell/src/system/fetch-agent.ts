import type { Socket } from "node:net";

export interface ConnectOrigin {
  protocol: string;
  hostname: string;
  port: string;
}

export interface FetchRequest {
  origin: string | URL;
  path: string;
  headers?: Record<string, string>;
}

/** What carries out the requests of Node's `fetch`, which takes one as `dispatcher`. */
export interface Dispatcher {
  dispatch(options: FetchRequest, handler: unknown): boolean;
}

type Connect = (
  origin: ConnectOrigin,
  connected: (error: Error | null, socket: Socket | null) => void,
) => void;
type AgentClass = new (options?: { connect: Connect }) => Dispatcher;

/** Node has no name for the agent of its `fetch`, but lets us choose the way of its requests. */
export function createFetchAgent(connect?: Connect): Dispatcher {
  // The client is loaded, and its agent with it, when one of its classes is first used.
  Response.json(null);
  const agent = (globalThis as Record<symbol, unknown>)[Symbol.for("undici.globalDispatcher.1")];
  const Agent = (agent as object).constructor as AgentClass;
  return connect ? new Agent({ connect }) : new Agent();
}
