import { IDBFactory } from "fake-indexeddb";
import { testSettings } from "@zundra/protocol/settings";
import { vi } from "vitest";
import { createCloudWorkspaceApi } from "../../pages/cloud/facade.ts";
import type { WorkspaceApi } from "../../pages/workspace/store/workspace-api.ts";
import {
  createWorkspaceController,
  type WorkspaceController,
} from "../../pages/workspace/store/workspace-controller.ts";
import { CloudDevice } from "./cloud-device.ts";
import { FolderInMemory } from "./folder-in-memory.ts";
import { MainProcess } from "./main-process.ts";
import { ProgramDouble } from "./program-double.ts";
import type { WorkspaceService } from "./workspace-service/workspace-service.ts";

/** One after the other, as browsers do it for all windows of an origin. */
function makeLocks() {
  const last = new Map<string, Promise<unknown>>();
  const request = (name: string, _options: unknown, work: () => unknown) => {
    const working = (last.get(name) ?? Promise.resolve()).then(work);
    const ended = working.catch(() => undefined);
    last.set(name, ended);
    void ended.then(() => last.get(name) === ended && last.delete(name));
    return working;
  };
  const query = async () => ({ held: Array.from(last.keys(), (name) => ({ name })) });
  return { request, query };
}

/** A computer on which the program works against the workspace service. What it keeps stays when its pages close. */
export class CloudComputer {
  readonly main = new MainProcess();
  readonly program = new ProgramDouble(this.main);
  readonly pages: { api: WorkspaceApi; store: WorkspaceController }[] = [];
  /** What its windows were called, one after the other. */
  readonly titles: (string | null)[] = [];
  readonly #service: WorkspaceService;
  readonly #indexedDB = new IDBFactory();
  readonly #network = new EventTarget();
  readonly #storage = new Map<string, string>();
  readonly #locks = makeLocks();
  /** What pages keep out of memory. */
  readonly files = new FolderInMemory();
  #isOnline = true;

  constructor(service: WorkspaceService) {
    this.#service = service;
  }

  /** The object that a page works against. */
  api(pageChat?: string): WorkspaceApi {
    Object.assign(globalThis, { indexedDB: this.#indexedDB });
    const { cloud, web } = testSettings;
    const { url } = this.#service;
    return createCloudWorkspaceApi({
      host: {
        ...this.main.pageApi(),
        workspaceCloud: {
          request: (uid, path, method, body, key) =>
            this.#isOnline
              ? new CloudDevice(this.#service, uid).request(path, method, body, key ?? undefined)
              : Promise.reject(new Error("The workspace service can't be reached.")),
          selectedChat: (_uid, _chatId, title) => {
            if (title !== undefined) this.titles.push(title);
          },
        },
      },
      service: { ...cloud, ...web, origin: url, streamOrigin: url },
      pageChat,
      storage: {
        getItem: (key) => this.#storage.get(key) ?? null,
        setItem: (key, value) => void this.#storage.set(key, value),
      },
      events: this.#network,
      isOnline: () => this.#isOnline,
    });
  }

  async open(chat?: string): Promise<WorkspaceController> {
    vi.stubGlobal("document", { documentElement: { dataset: {} } });
    const storage = { getDirectory: async () => this.files };
    vi.stubGlobal("navigator", { locks: this.#locks, storage });
    const api = this.api(chat);
    const store = createWorkspaceController(api, { storage: api.workspaceStorage });
    this.pages.push({ api, store });
    await store.boot({ ...(chat && { chat }) });
    return store;
  }

  setOnline(isOnline: boolean): void {
    this.#isOnline = isOnline;
    this.#network.dispatchEvent(new Event(isOnline ? "online" : "offline"));
  }

  close(): void {
    for (const { store } of this.pages.splice(0)) store.destroy();
  }
}
