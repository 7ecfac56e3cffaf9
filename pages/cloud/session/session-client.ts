import { settings } from "@zundra/protocol/settings";
import { uploadStaged } from "../attachments/upload-staged.ts";
import { WorkspaceCache } from "../cache/workspace-cache.ts";
import { Outbox } from "./outbox.ts";
import { OutboxDelivery } from "./outbox-delivery.ts";
import { Prewarming } from "./prewarming.ts";
import { ServiceRequests, type SessionAccess } from "./service-requests.ts";
import { SessionChanges } from "./session-changes.ts";
import { SessionDocuments } from "./session-documents.ts";
import { SessionIndex } from "./session-index.ts";
import { SessionStream } from "./session-stream.ts";

export type { WorkspaceSessionChange } from "./session-changes.ts";

/** A page's one connection to the workspace service, for one user. */
export class WorkspaceSessionClient {
  readonly uid: string;
  readonly blobHostSuffix: string;
  readonly cache: Promise<WorkspaceCache>;
  readonly documents: SessionDocuments;
  readonly stream: SessionStream;
  readonly index: SessionIndex;
  readonly outbox: Outbox;
  readonly onChange: SessionChanges["onChange"];
  readonly request: ServiceRequests["request"];
  readonly streamRequest: ServiceRequests["streamRequest"];
  readonly prewarm: Prewarming["prewarm"];
  readonly #requests: ServiceRequests;
  readonly #ending = new AbortController();

  constructor(origin: string, access: SessionAccess, streamOrigin = origin) {
    const requests = new ServiceRequests(origin, access, this.#ending.signal);
    if (streamOrigin !== origin && streamOrigin !== settings.cloud.streamOrigin) {
      throw new Error("Invalid workspace stream origin");
    }
    const changes = new SessionChanges(requests.signal);
    const cache = WorkspaceCache.open(access.uid);
    // Whoever needs it hears of the failure.
    cache.catch(() => {});
    this.uid = access.uid;
    this.blobHostSuffix = access.blobHostSuffix ?? settings.cloud.blobHostSuffix;
    this.cache = cache;
    this.#requests = requests;
    this.onChange = changes.onChange;
    this.request = requests.request;
    this.streamRequest = requests.streamRequest;

    const common = { cache, requests, changes };
    const watch = (chatId: string) => this.stream.watch(chatId);
    this.documents = new SessionDocuments({
      ...common,
      watch,
      unwatch: (chatId) => this.stream.unwatch(chatId),
      isWatched: (chatId) => this.stream.isWatched(chatId),
      expectNews: () => this.stream.expectNews(),
    });
    const { documents } = this;
    this.index = new SessionIndex({
      ...common,
      forget: (chatId) => documents.evictLive(chatId),
    });
    this.stream = new SessionStream({
      ...common,
      documents,
      address: `${streamOrigin.replace(/^http/, "ws")}/v1/workspace/stream`,
      refreshIndex: this.index.refreshIndex,
      comeOnline: this.start,
    });
    const isLocal = (chatId: string) => documents.live(chatId)?.chat.storageMode === "local";
    this.prewarm = new Prewarming(requests, isLocal).prewarm;
    const sending = {
      ...common,
      documents,
      watch,
      prewarm: this.prewarm,
      uploadStaged: uploadStaged.bind(undefined, this),
    };
    // Only safe origins have them; elsewhere the service sees some things twice, and does them once.
    const locks = access.locks ?? globalThis.navigator?.locks;
    const lock = `zundra-outbox-${access.uid}`;
    const alone = async (name: string, work: () => Promise<void>) => {
      await (locks ? locks.request(name, { signal: requests.signal }, work) : work());
    };
    const { flush } = new OutboxDelivery({
      ...sending,
      inOneWindow: (work) => alone(lock, work),
      isFollowed: (chatId) => this.stream.isConnected && this.stream.isWatched(chatId),
    });
    this.outbox = new Outbox({
      ...sending,
      flush,
      withdrawAlone: (work) => alone(`${lock}:withdraw`, work),
    });
    this.#followNetwork(access.events ?? globalThis);
  }

  /** Aborted by `dispose`. */
  get signal(): AbortSignal {
    return this.#ending.signal;
  }

  get alive(): boolean {
    return !this.signal.aborted;
  }

  get isOnline(): boolean {
    return this.#requests.isOnline;
  }

  readonly start = (): void => {
    if (!this.alive || !this.isOnline) return;
    void this.stream.connect();
    this.index.refreshIndex().catch(() => {});
    this.outbox.flush();
  };

  dispose(): void {
    if (!this.alive) return;
    this.#ending.abort(new DOMException("The workspace session has ended.", "AbortError"));
    this.cache.then((cache) => cache.close()).catch(() => {});
  }

  #followNetwork(events: Pick<EventTarget, "addEventListener">): void {
    const { signal } = this;
    events.addEventListener("online", this.start, { signal });
    events.addEventListener(
      "offline",
      () => {
        this.index.stopRetrying();
        this.stream.disconnect();
      },
      { signal },
    );
  }
}
