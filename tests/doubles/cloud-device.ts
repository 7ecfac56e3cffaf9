import "fake-indexeddb/auto";
import { IDBFactory } from "fake-indexeddb";
import { WebSocket } from "ws";
import {
  type WorkspaceSessionChange,
  WorkspaceSessionClient,
} from "../../pages/cloud/session/session-client.ts";
import { testSettings } from "@zundra/protocol/settings";
import type { WorkspaceService } from "./workspace-service/workspace-service.ts";

/** In a browser nothing breaks when nobody hears of an error. */
class PageSocket extends WebSocket {
  constructor(address: string) {
    super(address);
    this.on("error", () => {});
  }
}
Object.assign(globalThis, { WebSocket: PageSocket });

/** A computer with a storage of its own, whose windows work against the workspace service. */
export class CloudDevice {
  isOnline = true;
  readonly windows: WorkspaceSessionClient[] = [];
  /** What each window was told, in its order. */
  readonly told = new Map<WorkspaceSessionClient, WorkspaceSessionChange[]>();
  readonly #service: WorkspaceService;
  readonly #uid: string;
  readonly #storage = new IDBFactory();
  readonly #network = new EventTarget();
  #locked: Promise<unknown> = Promise.resolve();

  constructor(service: WorkspaceService, uid = "ada") {
    this.#service = service;
    this.#uid = uid;
  }

  /** Opens a window, and lets it begin unless there is no network. */
  async open(): Promise<WorkspaceSessionClient> {
    Object.assign(globalThis, { indexedDB: this.#storage });
    const client = new WorkspaceSessionClient(this.#service.url, {
      uid: this.#uid,
      online: () => this.isOnline,
      events: this.#network,
      nativeRequest: this.request,
      locks: { request: this.#lock } as never,
      blobHostSuffix: testSettings.cloud.blobHostSuffix,
    });
    const changes: WorkspaceSessionChange[] = [];
    client.onChange((change) => changes.push(change));
    this.told.set(client, changes);
    this.windows.push(client);
    await client.cache;
    client.start();
    return client;
  }

  /** As the main process passes requests on. */
  readonly request = async (path: string, method: string, body: unknown, key?: string) => {
    if (!this.isOnline) throw new TypeError("fetch failed");
    const answer = await fetch(this.#service.url + path, {
      method,
      headers: {
        Authorization: `Bearer ${this.#uid}`,
        ...(body !== undefined && { "Content-Type": "application/json" }),
        ...(key !== undefined && { "Idempotency-Key": key }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    const text = await answer.text();
    return { status: answer.status, data: text ? (JSON.parse(text) as unknown) : undefined };
  };

  /** One window after the other, as the browser has it. */
  readonly #lock = async (_name: string, _options: object, work: () => Promise<void>) => {
    const before = this.#locked;
    const own = before.then(work);
    this.#locked = own.catch(() => {});
    await own;
  };

  goOffline(): void {
    this.isOnline = false;
    this.#network.dispatchEvent(new Event("offline"));
  }

  goOnline(): void {
    this.isOnline = true;
    this.#network.dispatchEvent(new Event("online"));
  }

  /** The windows close, and what was kept stays. */
  close(): void {
    for (const client of this.windows.splice(0)) client.dispose();
  }
}
