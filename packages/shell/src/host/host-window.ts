import { setTimeout as sleep } from "node:timers/promises";
import type { Connection, ProtocolEvent, Session } from "../browser/connection.ts";
import type { CoveredArea, FromHost, HostCalls, NewFrame } from "../in-page/host/messages.ts";
import { Listeners } from "../listeners.ts";
import type { MediaFeature } from "../page/page.ts";
import { Keyboard } from "./keyboard.ts";
import script from "../in-page/host/host.ts?script";

/** The browser's page in a frame. */
export interface Guest {
  sessionId: string;
  targetId: string;
}

/** What the host page tells of one of its frames. */
export type FrameMessage = Extract<FromHost, { frame: number }>;

/** How long to wait until we look ourselves whether a page is there, in milliseconds. */
const lookAgain = 1000;

export interface Target {
  targetId: string;
  type: string;
  url: string;
  parentId?: string;
  openerId?: string;
}

interface Options {
  connection: Connection;
  browser: Session;
  sessionId: string;
  targetId: string;
  /** The user closes the window; answers whether it may close. */
  closeRequested: () => boolean;
  gone: () => void;
  /** It may have another size or state by now. */
  changed: () => void;
}

/** A window whose page holds the program's page and those of the web, each in a frame. */
export class HostWindow {
  readonly targetId: string;
  readonly session: Session;
  /** Resolves when it can take frames. */
  readonly ready: Promise<void>;
  readonly #options: Options;
  readonly keyboard = new Keyboard((frame) => this.call("bringKeys", frame).catch(() => {}));
  readonly #edge = new Listeners();
  readonly onEdgeChanged = this.#edge.add;
  /** What the browser draws over the pages' edge, in pixels. */
  edge = 0;
  readonly #media = new Listeners();
  readonly onMediaChanged = this.#media.add;
  /** What the pages of the window shall take for the system's preferences. */
  media: readonly MediaFeature[] = [];
  readonly #observers = new Map<number, (message: FrameMessage) => void>();
  /** Pages in its frames that somebody has. */
  readonly #guests = new Set<string>();
  #expected: ((targetId: string) => void) | undefined;
  /** The browser doesn't tell which frame a new page lies in: one comes after the other. */
  #lastAdded: Promise<unknown> = Promise.resolve();
  #lastId = 0;
  #becomeReady = () => {};
  #isLeaving = false;
  #isEnded = false;

  constructor(options: Options) {
    const { connection, sessionId, targetId } = options;
    this.#options = options;
    this.targetId = targetId;
    this.ready = new Promise((resolve) => (this.#becomeReady = resolve));
    this.session = connection.session((event) => this.#read(event), sessionId);
    this.session.tell("Page.enable");
    this.session.tell("Runtime.enable");
    this.session.tell("Runtime.addBinding", { name: "tellShell" });
    this.session.tell("Page.addScriptToEvaluateOnNewDocument", {
      source: script,
      runImmediately: true,
    });
  }

  /**
   * The frame shows an empty page when it is there, but for a pop-up's, which is on its way. `popup` is that
   * page, where the browser has told of it.
   */
  async add(
    options: NewFrame,
    observe: (message: FrameMessage) => void = () => {},
    popup?: string,
  ): Promise<{ id: number; guest: Guest }> {
    const id = ++this.#lastId;
    if (options.kind === "program") this.keyboard.begin(id);
    this.#observers.set(id, observe);
    if (popup !== undefined) {
      this.#guests.add(popup);
      await this.call("add", id, options);
      return { id, guest: await this.#attach(popup) };
    }
    const added = this.#lastAdded.then(async () => {
      const targetId = new Promise<string>((resolve) => (this.#expected = resolve));
      await this.call("add", id, options);
      return options.kind === "tab" ? Promise.race([targetId, this.#lookForGuests()]) : targetId;
    });
    this.#lastAdded = added.catch(() => {});
    return { id, guest: await this.#attach(await added) };
  }

  /** `next` is the frame that gets the keyboard then, if not the program's. */
  remove(id: number, next?: number): void {
    this.#observers.delete(id);
    this.tell("remove", id);
    this.keyboard.leave(id, next);
  }

  /** A page came into a frame of the window. */
  guestCame(targetId: string): void {
    if (this.#guests.has(targetId)) return;
    this.#guests.add(targetId);
    this.#expected?.(targetId);
    this.#expected = undefined;
  }

  async call<Name extends keyof HostCalls>(name: Name, ...args: Parameters<HostCalls[Name]>) {
    const { exceptionDetails } = await this.session.send<{
      exceptionDetails?: { exception?: { description?: string } };
    }>("Runtime.evaluate", {
      expression: `host.${name}(${args.map((arg) => JSON.stringify(arg)).join()})`,
      awaitPromise: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? name);
  }

  tell<Name extends keyof HostCalls>(name: Name, ...args: Parameters<HostCalls[Name]>): void {
    // What it was for may have gone.
    this.call(name, ...args).catch(() => {});
  }

  /** Menus and dialogs of the shell lie there, in the program's page. */
  cover(areas: readonly CoveredArea[]): void {
    this.keyboard.cover(areas.length > 0);
    this.tell("cover", areas);
  }

  emulate(features: readonly MediaFeature[]): void {
    this.media = features;
    this.session.tell("Emulation.setEmulatedMedia", { features });
    this.#media.emit();
  }

  /** Has the window's place and state told anew. */
  look(): void {
    this.#options.changed();
  }

  /** Asks nobody. */
  close(): void {
    this.#options.browser.tell("Target.closeTarget", { targetId: this.targetId });
  }

  /** The browser has closed it. */
  end(): void {
    this.#isEnded = true;
    this.keyboard.stop();
    this.#options.connection.forget(this.#options.sessionId);
    this.#options.gone();
  }

  /** A busy browser may not tell that an empty page lies in its frame by now. */
  async #lookForGuests(): Promise<never> {
    const { browser } = this.#options;
    for (;;) {
      await sleep(lookAgain);
      if (this.#isEnded) throw new Error("The window has been closed.");
      if (!this.#expected) return new Promise(() => {});
      const { targetInfos } = await browser.send<{ targetInfos: Target[] }>("Target.getTargets");
      const isThere = ({ type, parentId, url }: Target) =>
        // Before that the empty page would take the place of the first one that is loaded.
        type === "webview" && parentId === this.targetId && url === "about:blank";
      for (const target of targetInfos) if (isThere(target)) this.guestCame(target.targetId);
    }
  }

  async #attach(targetId: string): Promise<Guest> {
    const { sessionId } = await this.#options.browser.send<{ sessionId: string }>(
      "Target.attachToTarget",
      { targetId, flatten: true },
    );
    return { sessionId, targetId };
  }

  #read({ method, params }: ProtocolEvent): void {
    if (method === "Runtime.bindingCalled") {
      this.#hear(JSON.parse(String(params.payload)) as FromHost);
    }
    if (method === "Page.frameStartedNavigating") this.#isLeaving = true;
    if (method === "Page.frameNavigated") this.#isLeaving = false;
    if (method === "Page.javascriptDialogOpening" && params.type === "beforeunload") {
      // The frame's own menu offers to load the page again, which would take all others with it.
      const accept = !this.#isLeaving && this.#options.closeRequested();
      this.#isLeaving = false;
      this.session.tell("Page.handleJavaScriptDialog", { accept });
    }
    // All that it held is lost with it.
    if (method === "Inspector.targetCrashed") this.close();
  }

  #hear(message: FromHost): void {
    if (message.type === "ready") this.#becomeReady();
    else if (message.type === "changed") this.#options.changed();
    else if (message.type === "edge") {
      this.edge = message.edge;
      this.#edge.emit();
    } else if (message.type === "entered") this.keyboard.enter(message.frame);
    else this.#observers.get(message.frame)?.(message);
  }
}
