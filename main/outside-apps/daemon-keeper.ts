import {
  copyFileSync,
  existsSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { type AppServerDaemon, serveAppServerDaemon } from "@zundra/gateway/codex-daemon";
import { fileIdentity } from "@zundra/gateway/executables";
import type { SessionLease } from "@zundra/gateway/session-lease";
import { removeSocketFile, socketIdentity } from "@zundra/gateway/socket-file";
import { codexAppArguments } from "@zundra/gateway/surfaces/codex-settings";
import * as z from "zod/mini";

export const daemonStartSchema = z.object({
  socket: z.string(),
  codexBin: z.string(),
  /** What its engines are told of models. */
  catalogPath: z.string(),
  /** Changes with each version of the app. */
  hostInfo: z.string(),
});
export type DaemonStart = z.infer<typeof daemonStartSchema>;

const catalogFolderName = "native-catalog-";
/** In that folder, for later guardians. */
const socketRecord = "socket";

interface Served {
  daemon: AppServerDaemon;
  socket: string;
  /** The engines may need it for as long as they run. */
  catalogFolder: string;
}

/**
 * Serves the Codex app in the guardian's process, so that its tasks go on whatever becomes of the program.
 * Once turned off, it stays for the clients that it has, and ends with the last of them.
 */
export class DaemonKeeper {
  readonly #lease: SessionLease;
  #isEnabled = false;
  #served: Served | undefined;
  #closing: Promise<void> | undefined;

  constructor(lease: SessionLease) {
    this.#lease = lease;
  }

  async start(request: DaemonStart): Promise<void> {
    await this.#closing;
    const { socket } = request;
    if (this.#served?.socket !== socket) {
      if (!this.#served) {
        await this.#lease.removeSocket();
        this.#takeOver(socket);
      }
      if (this.#served || lstatSync(socket, { throwIfNoEntry: false })) {
        throw new Error("Codex's daemon socket is already in use.");
      }
      this.#served = await this.#serve(request);
    }
    try {
      await this.#lease.ownSocket(socket);
      this.#isEnabled = true;
    } finally {
      this.#closeIfIdle();
    }
  }

  /** Sends nothing more to Gemini. */
  async disable(): Promise<void> {
    this.#isEnabled = false;
    if (this.#served?.daemon.clientCount()) await this.#lease.detachSocket();
    this.#closeIfIdle();
  }

  /** The guardian of an earlier connection may still serve an app that is open. It keeps the clients it has. */
  #takeOver(socket: string): void {
    const folder = dirname(this.#lease.path);
    for (const name of readdirSync(folder)) {
      if (!name.startsWith(catalogFolderName)) continue;
      const served = join(folder, name, socketRecord);
      if (existsSync(served)) removeSocketFile(socket, readFileSync(served, "utf8"));
    }
  }

  async #serve(request: DaemonStart): Promise<Served> {
    const { socket, codexBin, catalogPath } = request;
    const catalogFolder = mkdtempSync(join(dirname(this.#lease.path), catalogFolderName));
    try {
      const catalog = join(catalogFolder, "models.json");
      copyFileSync(catalogPath, catalog);
      const daemon = await serveAppServerDaemon(socket, {
        codexBin,
        env: process.env,
        engineArguments: this.#argumentsFor(request, catalog),
        onClientClosed: () => this.#closeIfIdle(),
      });
      writeFileSync(join(catalogFolder, socketRecord), socketIdentity(socket) ?? "");
      return { daemon, socket, catalogFolder };
    } catch (error) {
      rmSync(catalogFolder, { recursive: true, force: true });
      throw error;
    }
  }

  /** After an update of the app, new clients get the new engine as its maker means it to be. */
  #argumentsFor({ codexBin, hostInfo }: DaemonStart, catalog: string): () => string[] {
    const identities = () => [codexBin, hostInfo].map(identityOf).join("\n");
    const known = identities();
    return () =>
      this.#isEnabled && identities() === known ? codexAppArguments(catalog) : ["app-server"];
  }

  #closeIfIdle(): void {
    const served = this.#served;
    if (!served || this.#isEnabled || this.#closing || served.daemon.clientCount() > 0) return;
    this.#closing = served.daemon.close().finally(() => {
      this.#served = undefined;
      this.#closing = undefined;
      rmSync(served.catalogFolder, { recursive: true, force: true });
    });
  }
}

function identityOf(path: string): string {
  try {
    return fileIdentity(path);
  } catch {
    return "";
  }
}
