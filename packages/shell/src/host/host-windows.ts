import type { Connection, ProtocolEvent, Session } from "../browser/connection.ts";
import type { NewPage, Place } from "../browser/window-browser.ts";
import type { BrowserWindow } from "../in-page/companion/chrome-api.ts";
import type { PageServer } from "../page/page-server.ts";
import type { ShellViews } from "../web/shell-views.ts";
import { hostOrigin } from "./host-app.ts";
import { HostWindow, type Target } from "./host-window.ts";
import { programPartition } from "./page-storage.ts";

/**
 * How long a window may take to be ready for pages, in milliseconds, and as a multiple of the time that the
 * browser took to answer at all: whatever a busy computer does is late.
 */
const readyLimit = 2000;
const readyPatience = 10;

/** How long the program's frame may take to come into a window that is ready, in milliseconds. */
const frameLimit = 10_000;

/** A pop-up is the "other" until it lies in a frame. */
const guestTypes = ["webview", "other", "shared_worker", "service_worker"];

interface HeldRequest {
  requestId: string;
  request: { url: string };
  frameId: string;
}

interface Options {
  connection: Connection;
  browser: Session;
  server: PageServer;
  web: Pick<ShellViews, "judge" | "owns" | "popupCame" | "popupWent">;
  answerTime: () => number;
  /** The companion only hears of windows that move or change their size. */
  onChanged: (window: BrowserWindow) => void;
}

/** The browser doesn't show the host app, or not in time, though it is installed. */
export class HostRefusedError extends Error {
  override name = "HostRefusedError";
}

/** Opens the windows that can hold pages of the web. */
export class HostWindows {
  readonly #options: Options;
  /** By the targets of their host pages. */
  readonly #windows = new Map<string, HostWindow>();
  /** By the targets of the program's pages. */
  readonly #programs = new Map<string, NewPage>();
  /**
   * Pages in frames, also pop-ups that nobody has yet, and workers that belong to no page alone. All but the
   * program's pages are of the web.
   */
  readonly #guests = new Set<string>();

  constructor(options: Options) {
    this.#options = options;
  }

  async openWindow(place: Place, page: NewPage): Promise<BrowserWindow> {
    const { browser, connection, server } = this.#options;
    const host = await this.#openHost(place, page);
    host.tell("setGround", page.ground || "#202225");
    const program = { kind: "program", partition: programPartition } as const;
    // A window isn't there for the web alone.
    const added = host.add(program, ({ type }) => {
      if (type === "closed") host.close();
    });
    const { id, guest } = await this.#inTime(added, frameLimit);
    const address = server.addNewWindow(page.ground);
    this.#programs.set(guest.targetId, page);
    const attached = page.attached({
      ...guest,
      host: { window: host, id, firstAddress: address },
    });
    server.openNewWindow(address, attached);
    const session = connection.session(() => {}, guest.sessionId);
    session.tell("Page.navigate", { url: address });
    const window = await this.#find(host.targetId);
    if (window.state === "normal") return window;
    // As the last one was.
    const windowId = window.id;
    await browser.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
    await browser.send("Browser.setWindowBounds", { windowId, bounds: place });
    return this.#find(host.targetId);
  }

  /**
   * Nothing attaches by itself here: a pop-up of the web, and the page that opened it, would wait for
   * ever.
   */
  async prepare(): Promise<void> {
    const { browser, server } = this.#options;
    const grant = (origin: string, name: string) =>
      browser.send("Browser.setPermission", {
        permission: { name },
        setting: "granted",
        origin,
      });
    await Promise.all([
      browser.send("Target.setDiscoverTargets", { discover: true }),
      // Without it the window gets a title bar.
      grant(hostOrigin, "window-management"),
      // The browser asks the user for the app, too, what a page in it may do.
      grant(hostOrigin, "clipboard-read"),
      ...server.origins.map((origin) => grant(origin, "clipboard-write")),
    ]);
  }

  /** Answers a request that is held for the web, and none of the program's. */
  judge(params: Record<string, unknown>): boolean {
    const { browser, server, web } = this.#options;
    const { requestId, request, frameId } = params as unknown as HeldRequest;
    const isForProgram = server.answers(request.url);
    const mayGo = this.#programs.get(frameId)?.mayLoad(request.url) ?? true;
    // The program's pages are there for nobody else.
    const isGuest = this.#guests.has(frameId) && !this.#programs.has(frameId);
    if (!mayGo || (isForProgram && (isGuest || web.owns(frameId)))) {
      browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return true;
    }
    if (!isForProgram) web.judge(params);
    return !isForProgram;
  }

  read({ method, params }: ProtocolEvent): void {
    if (method === "Target.targetCreated" || method === "Target.targetInfoChanged") {
      const { targetId, type, parentId = "", openerId } = params.targetInfo as Target;
      const isPopup = type === "other" && openerId !== undefined;
      if (isPopup && !this.#guests.has(targetId)) this.#options.web.popupCame(openerId, targetId);
      if (guestTypes.includes(type)) this.#guests.add(targetId);
      const window = type === "webview" ? this.#windows.get(parentId) : undefined;
      window?.guestCame(targetId);
    }
    if (method === "Target.targetDestroyed") {
      const targetId = String(params.targetId);
      this.#programs.delete(targetId);
      if (this.#guests.delete(targetId)) this.#options.web.popupWent(targetId);
      const window = this.#windows.get(targetId);
      this.#windows.delete(targetId);
      window?.end();
    }
  }

  has(targetId: string): boolean {
    return this.#windows.has(targetId);
  }

  async #find(targetId: string): Promise<BrowserWindow> {
    const { windowId, bounds } = await this.#options.browser.send<{
      windowId: number;
      bounds: Omit<BrowserWindow, "id" | "state"> & { windowState: BrowserWindow["state"] };
    }>("Browser.getWindowForTarget", { targetId });
    return { id: windowId, ...bounds, state: bounds.windowState };
  }

  async #openHost(place: Place, page: NewPage): Promise<HostWindow> {
    const { browser, connection, onChanged } = this.#options;
    const { targetId } = await browser.send<{ targetId: string }>("Target.createTarget", {
      url: `${hostOrigin}/`,
      newWindow: true,
      ...place,
    });
    const { sessionId } = await browser.send<{ sessionId: string }>("Target.attachToTarget", {
      targetId,
      flatten: true,
    });
    const host = new HostWindow({
      connection,
      browser,
      sessionId,
      targetId,
      closeRequested: () => page.closeRequested(),
      gone: () => page.gone(),
      // One that has gone meanwhile has no place.
      changed: () => void this.#find(targetId).then(onChanged, () => {}),
    });
    this.#windows.set(targetId, host);
    await this.#inTime(host.ready, readyLimit);
    return host;
  }

  async #inTime<Result>(work: Promise<Result>, limit: number): Promise<Result> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
      const refuse = () => reject(new HostRefusedError("The browser doesn't show the host app."));
      timer = setTimeout(refuse, Math.max(limit, readyPatience * this.#options.answerTime()));
    });
    try {
      return await Promise.race([work, late]);
    } finally {
      clearTimeout(timer);
    }
  }
}
