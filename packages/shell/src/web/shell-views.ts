import { join } from "node:path";
import type { Connection, ProtocolEvent, Session } from "../browser/connection.ts";
import type { ShellWindow } from "../desktop-shell.ts";
import type { HostWindow } from "../host/host-window.ts";
import type { HostWords } from "../in-page/host/messages.ts";
import type { KeyPress } from "../in-page/overlay/menu-keys.ts";
import { inBase64 } from "../page/parcels.ts";
import type { OwnDocument, ViewOptions, Views, WebRequest } from "../views.ts";
import { type BrowserIdentity, readIdentity } from "./browser-identity.ts";
import { Downloads } from "./downloads.ts";
import { kindOf, ProfileSession } from "./profile-session.ts";
import { storedOrigins } from "./stored-origins.ts";
import type { WantedPopup } from "./page-windows.ts";
import { FramePage, type PageOptions } from "./web-page.ts";
import { FrameView } from "./web-view.ts";

interface Options {
  /** The page around that of the window, if it has one. */
  hostOf(window: ShellWindow): HostWindow | undefined;
  /** One that can hold pages, whichever. */
  anyWindow(): ShellWindow | undefined;
  useKeys(window: ShellWindow, press: KeyPress): void;
  words(): HostWords;
  downloadsFolder: string;
}

/** How long an empty page is kept for the next question, in milliseconds. */
const emptyPageTime = 20_000;

/** A browser whose windows can hold pages of the web. */
export interface HostBrowser {
  connection: Connection;
  session: Session;
  profileFolder: string;
  userAgent: () => string;
  /** Holds every request, or only those that matter to the program. */
  holdAll(all: boolean): void;
}

interface HeldRequest {
  requestId: string;
  request: { url: string; headers: Record<string, string> };
  frameId: string;
  resourceType: string;
  redirectedRequestId?: string;
  /** Of an answer that is held. */
  responseHeaders?: readonly { name: string; value: string }[];
  responseErrorReason?: string;
}

/** Pages of the web in the windows of the program. */
export class ShellViews implements Views {
  readonly #options: Options;
  readonly #profiles = new Map<string, ProfileSession>();
  readonly #pages = new Set<FramePage>();
  #browser: HostBrowser | undefined;
  #downloads: Downloads | undefined;
  #identity: BrowserIdentity | undefined;
  #lastId = 0;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Whether the browser that runs can show them. */
  get available(): boolean {
    return this.#browser !== undefined;
  }

  /** Another browser runs, which can show them or not. */
  use(browser: HostBrowser | undefined): void {
    this.#browser = browser;
    this.#downloads = undefined;
    this.#identity = undefined;
    // They have gone with the browser that showed them.
    for (const page of Array.from(this.#pages)) page.end();
    if (!browser) return;
    const { downloadsFolder } = this.#options;
    this.#downloads = new Downloads({
      browser: browser.session,
      folder: join(browser.profileFolder, "unfinished-downloads"),
      downloadsFolder,
      find: (frameId) => {
        const page = this.#pageWith(frameId);
        const session = page && this.session(page.profile);
        return (
          session && {
            targetOf: (download) => session.targetOf(page, download),
            ended: (download) => session.ended(page, download),
          }
        );
      },
    });
    this.#hold();
  }

  async create(window: ShellWindow, options: ViewOptions): Promise<FrameView> {
    const { profile, leavesNothing = false } = options;
    const host = this.#options.hostOf(window);
    if (!host) throw new Error("The window can’t hold pages of the web.");
    host.tell("setWords", this.#options.words());
    await this.#downloads?.begin();
    // Without it sites learn that they lie in a frame, and work all the same.
    this.#identity ??= await readIdentity(window, this.#browser?.userAgent() ?? "").catch(
      () => undefined,
    );
    const frame = { kind: "tab", partition: profile, leavesNothing } as const;
    const { id, guest } = await host.add(frame, (message) => view.observe(message));
    const view = new FrameView(
      this.#optionsFor({ window, host, frame: id, guest, profile }),
      options,
    );
    this.#pages.add(view);
    const stop = window.on("closed", () => view.end());
    view.on("destroyed", stop);
    await view.prepare();
    if (leavesNothing) view.on("destroyed", () => this.#profiles.delete(profile));
    return view;
  }

  session(profile: string): ProfileSession {
    let session = this.#profiles.get(profile);
    if (!session) {
      session = new ProfileSession({
        usePage: (use) => this.#usePage(profile, use),
        storedOrigins: async () =>
          this.#browser ? storedOrigins(this.#browser.profileFolder) : [],
        judged: () => this.#hold(),
      });
      this.#profiles.set(profile, session);
    }
    return session;
  }

  /** Events of the browser itself. */
  read(event: ProtocolEvent): void {
    this.#downloads?.read(event);
  }

  /** Whether a frame shows something of the web. */
  owns(frameId: string): boolean {
    return this.#pageWith(frameId) !== undefined;
  }

  /** A page has opened a window, and will ask for it in a moment. */
  popupCame(openerId: string, targetId: string): void {
    [...this.#pages].find(({ guestId }) => guestId === openerId)?.popupCame(targetId);
  }

  popupWent(targetId: string): void {
    for (const page of this.#pages) page.popupWent(targetId);
  }

  /** Answers a request that the browser holds, and that is none of the program's. */
  judge(params: Record<string, unknown>): void {
    const held = params as unknown as HeldRequest;
    const { requestId, request, frameId, resourceType, redirectedRequestId } = held;
    const browser = this.#browser?.session;
    const page = this.#pageWith(frameId);
    if (held.responseHeaders || held.responseErrorReason) {
      const target = outsideTarget(held);
      // The page that is there stays, in the place of the browser's own about an unknown address.
      if (target === undefined || (page?.mayLoad(target, frameId, true) ?? true)) {
        const go = () => browser?.tell("Fetch.continueRequest", { requestId });
        if (page?.guestId === frameId) void page.keepKeys().then(go);
        else go();
      } else browser?.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return;
    }
    const isMainFrame = page?.guestId === frameId;
    const isDocument = resourceType === "Document";
    const mayLoad =
      !isDocument ||
      (page?.mayLoad(request.url, frameId, redirectedRequestId !== undefined) ?? true);
    if (!mayLoad) {
      browser?.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return;
    }
    const own = page && isDocument && this.session(page.profile).documentAt(request.url);
    if (own) {
      browser?.sendBody("Fetch.fulfillRequest", ...answerWith(requestId, own)).catch(() => {});
      return;
    }
    const { Referer: referrer = "", Origin: origin = "" } = request.headers;
    const asked: WebRequest = {
      ...(page && { page }),
      url: request.url,
      kind: kindOf(resourceType, isMainFrame),
      referrer,
      initiator: origin || (URL.canParse(referrer) ? new URL(referrer).origin : ""),
    };
    const sessions = page ? [this.session(page.profile)] : [...this.#profiles.values()];
    for (const session of sessions) {
      const verdict = session.judge(asked);
      if (verdict === "go") continue;
      if (verdict === "cancel") {
        browser?.tell("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
      } else {
        browser?.tell("Fetch.fulfillRequest", { requestId, ...answerFrom(verdict.redirect) });
      }
      return;
    }
    browser?.tell("Fetch.continueRequest", { requestId });
  }

  #hold(): void {
    this.#browser?.holdAll([...this.#profiles.values()].some(({ judges }) => judges));
  }

  #pageWith(frameId: string): FramePage | undefined {
    return [...this.#pages].find(({ frames }) => frames.has(frameId));
  }

  #optionsFor(place: Pick<PageOptions, "window" | "host" | "frame" | "guest" | "profile">) {
    const browser = this.#browser;
    if (!browser) throw new Error("The browser has ended.");
    const { connection, session } = browser;
    return {
      ...place,
      id: ++this.#lastId,
      connection,
      browser: session,
      useKeys: (window, press) => this.#options.useKeys(window, press),
      mayDo: async (page, permission, origin) =>
        // Where a download goes, and whether it may, its own judges say.
        permission === "download" || this.session(page.profile).mayDo(page, permission, origin),
      openPopup: (opener, popup) => this.#openPopup(opener, popup),
      ended: (page) => this.#pages.delete(page),
      identity: this.#identity,
    } satisfies PageOptions;
  }

  async #openPopup(opener: FramePage, popup: WantedPopup): Promise<FramePage> {
    const { window, host, profile } = opener;
    const { question, size, targetId } = popup;
    const { id, guest } = await host.add(
      { kind: "popup", partition: profile, question, size, opener: opener.frame },
      (message) => page.observe(message),
      targetId,
    );
    const place = { window, host, frame: id, guest, profile };
    const page = new FramePage({ ...this.#optionsFor(place), opener: opener.frame });
    this.#pages.add(page);
    // An agent's doesn't disturb whoever writes elsewhere.
    if (opener.focused) page.focus();
    await page.prepare();
    return page;
  }

  /** Of the pages that are there, or with an empty one for a moment. */
  async #usePage<Result>(
    profile: string,
    use: (session: Session, clear: () => Promise<void>) => Promise<Result>,
  ): Promise<Result> {
    const page = [...this.#pages].find((page) => page.profile === profile);
    if (page) return use(page.session, () => page.clearProfile());
    const window = this.#options.anyWindow();
    if (!window) throw new Error("There is no window that can hold pages of the web.");
    const empty = await this.create(window, { profile, background: "#ffffff" });
    try {
      return await use(empty.session, () => empty.clearProfile());
    } finally {
      // Whoever asks once, asks again.
      setTimeout(() => empty.close(), emptyPageTime).unref();
    }
  }
}

function answerWith(requestId: string, { html, headers }: OwnDocument) {
  const all = {
    "content-type": "text/html; charset=utf-8",
    "cache-control": "no-store",
    ...headers,
  };
  const responseHeaders = Object.entries(all).map(([name, value]) => ({ name, value }));
  const answer = { requestId, responseCode: 200, responseHeaders };
  return [answer, inBase64(Buffer.from(html))] as const;
}

/** Where an answer leads, if the browser doesn't load that itself. */
function outsideTarget({ request, responseHeaders = [] }: HeldRequest): string | undefined {
  const location = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value;
  if (location === undefined || !URL.canParse(location, request.url)) return undefined;
  const { protocol, href } = new URL(location, request.url);
  return /^https?:$/.test(protocol) ? undefined : href;
}

const open = { name: "access-control-allow-origin", value: "*" };

/** No page may be led to a data address, so what stands in it is the answer itself. */
function answerFrom(address: string) {
  const [, type = "", encoding, data = ""] = /^data:([^,]*?)(;base64)?,(.*)$/s.exec(address) ?? [];
  if (!address.startsWith("data:")) {
    return { responseCode: 307, responseHeaders: [{ name: "location", value: address }, open] };
  }
  return {
    responseCode: 200,
    responseHeaders: [{ name: "content-type", value: type }, open],
    body: encoding ? data : Buffer.from(decodeURIComponent(data)).toString("base64"),
  };
}
