import type { Session } from "../browser/connection.ts";
import type { Unsubscribe } from "../desktop-shell.ts";
import { Listeners } from "../listeners.ts";
import type {
  OwnDocument,
  RequestKind,
  WebCookie,
  WebDownload,
  WebPage,
  WebRequest,
  WebSession,
} from "../views.ts";

type RequestJudge = Parameters<WebSession["onRequest"]>[0];
type PermissionJudge = Parameters<WebSession["onPermission"]>[0];
type DownloadTarget = Parameters<WebSession["onDownload"]>[0];
type Ended = WebDownload & { path: string; completed: boolean };

interface Options {
  /** A page of the profile that can be asked for what all share, if need be an empty one. */
  usePage<Result>(
    use: (session: Session, clear: () => Promise<void>) => Promise<Result>,
  ): Promise<Result>;
  /** Of all profiles together. */
  storedOrigins(): Promise<readonly string[]>;
  /** Whether requests wait for a judge, or no longer. */
  judged(): void;
}

/** How the browser calls what it loads. */
const kinds: Record<string, RequestKind> = {
  Stylesheet: "stylesheet",
  Script: "script",
  Image: "image",
  Font: "font",
  Media: "media",
  TextTrack: "media",
  XHR: "xhr",
  Fetch: "xhr",
  EventSource: "xhr",
  Ping: "ping",
  CSPViolationReport: "cspReport",
  WebSocket: "webSocket",
};

export const kindOf = (resourceType: string, isMainFrame: boolean): RequestKind => {
  if (resourceType === "Document") return isMainFrame ? "mainFrame" : "subFrame";
  return kinds[resourceType] ?? "other";
};

/** What all pages of a profile share. It outlives them, and the browser. */
export class ProfileSession implements WebSession {
  readonly #options: Options;
  readonly #requests = new Set<{ judge: RequestJudge }>();
  readonly #permissions = new Set<{ judge: PermissionJudge }>();
  readonly #documents = new Map<string, OwnDocument>();
  readonly #downloads = new Set<{ target: DownloadTarget }>();
  readonly #downloadEnded = new Listeners<[WebPage, Ended]>();
  readonly onDownloadEnded = this.#downloadEnded.add;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Whether every request must wait for an answer. */
  get judges(): boolean {
    return this.#requests.size > 0;
  }

  serve(address: string, document: OwnDocument): void {
    this.#documents.set(address, document);
  }

  documentAt(address: string): OwnDocument | undefined {
    return this.#documents.get(address);
  }

  onRequest(judge: RequestJudge): Unsubscribe {
    const remove = addTo(this.#requests, { judge });
    this.#options.judged();
    return () => {
      remove();
      this.#options.judged();
    };
  }

  onPermission(judge: PermissionJudge): Unsubscribe {
    return addTo(this.#permissions, { judge });
  }

  onDownload(target: DownloadTarget): Unsubscribe {
    return addTo(this.#downloads, { target });
  }

  judge(request: WebRequest): ReturnType<RequestJudge> {
    for (const { judge } of this.#requests) {
      const verdict = judge(request);
      if (verdict !== "go") return verdict;
    }
    return "go";
  }

  async mayDo(page: WebPage, permission: string, origin: string): Promise<boolean> {
    for (const { judge } of this.#permissions) {
      if (await judge(page, permission, origin)) return true;
    }
    return false;
  }

  targetOf(page: WebPage, download: WebDownload): string | false | undefined {
    for (const { target } of this.#downloads) {
      const path = target(page, download);
      if (path !== undefined) return path;
    }
    return undefined;
  }

  ended(page: WebPage, download: Ended): void {
    this.#downloadEnded.emit(page, download);
  }

  async cookies(): Promise<readonly WebCookie[]> {
    const { cookies } = await this.#options.usePage((session) =>
      session.send<{ cookies: WebCookie[] }>("Network.getAllCookies"),
    );
    return cookies.map(({ name, domain, path, secure }) => ({ name, domain, path, secure }));
  }

  async removeCookie({ name, domain, path }: WebCookie): Promise<void> {
    await this.#options.usePage((session) =>
      session.send("Network.deleteCookies", { name, domain, path }),
    );
  }

  async clear(origin?: string): Promise<void> {
    const origins = origin === undefined ? await this.#options.storedOrigins() : [origin];
    await this.#options.usePage(async (session, clearAll) => {
      if (origin === undefined) await clearAll();
      for (const stored of origins) {
        await session.send("Storage.clearDataForOrigin", { origin: stored, storageTypes: "all" });
      }
    });
  }
}

function addTo<Entry>(entries: Set<Entry>, entry: Entry): Unsubscribe {
  entries.add(entry);
  return () => void entries.delete(entry);
}
