import { chmodSync, renameSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { LineSplitter } from "@zundra/system/json-lines";
import { launch, type OwnedProcess } from "@zundra/system/owned-process";
import { type WebSocket, WebSocketServer } from "ws";
import { removeSocketFile, socketIdentity } from "./socket-file.ts";

const maximumBytes = 128 * 1024 * 1024;

/** Where the Codex app looks for a server that runs already. */
export const codexDaemonSocketPath = (codexHome: string): string =>
  join(codexHome, "app-server-control", "app-server-control.sock");

export interface AppServerDaemonOptions {
  codexBin: string;
  env: Readonly<Record<string, string | undefined>>;
  /** What the engine of a new client is started with. */
  engineArguments: () => readonly string[];
  onClientClosed: () => void;
}

export interface AppServerDaemon {
  clientCount: () => number;
  /** Settles once the engines have stopped, too. */
  close: () => Promise<void>;
}

/** Serves the Codex app as the tool's own daemon would, with an engine for each client. */
export async function serveAppServerDaemon(
  socketPath: string,
  options: AppServerDaemonOptions,
): Promise<AppServerDaemon> {
  const engines = new Set<Promise<unknown>>();
  const http = createServer((_request, response) => response.writeHead(426).end());
  const server = new WebSocketServer({ server: http, maxPayload: maximumBytes });
  // Closing takes away the name that it was opened under; the real one may be a newer server's by then.
  const openedPath = `${socketPath}.${process.pid}`;
  await new Promise<void>((resolve, reject) => {
    // The other server hears of its failures as well.
    server.once("error", reject);
    http.listen(openedPath, resolve);
  });
  chmodSync(openedPath, 0o600);
  renameSync(openedPath, socketPath);
  const identity = socketIdentity(socketPath);
  server.on("error", () => {});
  server.on("connection", (client) => {
    client.on("error", () => {});
    client.once("close", () => setImmediate(options.onClientClosed));
    const engine = serve(client, options);
    engines.add(engine);
    void engine.finally(() => engines.delete(engine));
  });
  return {
    clientCount: () => server.clients.size,
    async close() {
      for (const client of server.clients) client.terminate();
      server.close();
      removeSocketFile(socketPath, identity);
      await new Promise((resolve) => http.close(resolve));
      await Promise.all(engines);
    },
  };
}

/** Settles when client and engine have ended; each takes the other with it. */
async function serve(client: WebSocket, options: AppServerDaemonOptions): Promise<void> {
  let engine: OwnedProcess | undefined;
  try {
    const { codexBin, env, engineArguments } = options;
    engine = launch(codexBin, engineArguments(), { env, stopTimes: { input: 3000 } });
    engine.stderr.resume();
    passOn(client, engine);
    await answer(client, engine);
  } catch {
    // The client finds its line closed, and begins anew or tells its user.
  } finally {
    client.close(1011);
    await engine?.stop().catch(() => {});
  }
}

function passOn(client: WebSocket, engine: OwnedProcess): void {
  const { stdin } = engine;
  stdin.on("drain", () => client.resume());
  client.on("message", (data: Buffer) => {
    // What is one message must stay one line.
    if (!stdin.write(`${data.toString().replaceAll("\n", " ")}\n`)) client.pause();
  });
  client.once("close", () => void engine.stop().catch(() => {}));
}

async function answer(client: WebSocket, engine: OwnedProcess): Promise<void> {
  const lines = new LineSplitter(maximumBytes);
  for await (const chunk of engine.stdout) {
    for (const line of lines.split(chunk as Buffer)) {
      // Reads on when the client has taken it.
      await new Promise((resolve) => client.send(line, { binary: false }, resolve));
    }
  }
}
