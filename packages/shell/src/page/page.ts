import type { Connection, ProtocolEvent, Session } from "../browser/connection.ts";
import { readBlob } from "../browser/read-blob.ts";
import {
  kindsFromAnyFrame,
  type BlockingCall,
  type FromPage,
  type Outcome,
  type PackedValues,
} from "../in-page/messages.ts";
import type { HostWindow } from "../host/host-window.ts";
import { FrameFocus } from "./frame-focus.ts";
import { FrameRecord } from "./frame-record.ts";
import { Heartbeat } from "./heartbeat.ts";
import { Insistence } from "./insistence.ts";
import type { NavigationAnswer, PageLoad } from "./page-load.ts";
import type { LentFiles } from "./lent-files.ts";
import { PageLine } from "./page-line.ts";
import { lineWorld, type PageScripts } from "./page-scripts.ts";
import type { PageServer } from "./page-server.ts";

/** What only concerns the line itself. */
type LineMessage = Extract<
  FromPage,
  {
    kind:
      | "file-path"
      | "files-expected"
      | "focus-changed"
      | "keyboard-wanted"
      | "opened"
      | "title"
      | "title-bar";
  }
>;
export type PageMessage = Exclude<FromPage, LineMessage>;

/** What a page of the browser tells its window. */
export interface PageObserver {
  readonly load: PageLoad;
  message(message: PageMessage, fromMainFrame: boolean): void;
  /** The page stands still until this is answered. */
  blockingCall(channel: string, args: PackedValues): Promise<Outcome>;
  /** The page that was there has gone, and with it all that it was asked. */
  left(): void;
  /** Something else than the page itself, such as a frame of another site, led it elsewhere in vain. */
  heldBack(address: string): void;
  focusChanged(focused: boolean): void;
  /** The user closes the window; answers whether it may close. */
  closeRequested(): boolean;
}

/** Where a page lies that has no window of its own. */
export interface PageHost {
  window: HostWindow;
  /** The frame in it. */
  id: number;
  /** The empty page that it begins with. */
  firstAddress: string;
}

interface Options {
  connection: Connection;
  sessionId: string;
  targetId: string;
  host?: PageHost | undefined;
  scripts: PageScripts;
  /** How the page and its frames name their browser, if not by its own name. */
  userAgent: string | undefined;
  parcels: Pick<PageServer, "addParcels" | "dropParcels">;
  files: LentFiles;
  observer: PageObserver;
}

interface Target {
  sessionId: string;
  targetInfo: { type: string };
}

export interface MediaFeature {
  name: string;
  value: string;
}

/** The line to one page of the browser: the content of one window. */
export class Page {
  readonly session: Session;
  readonly line: PageLine;
  /** Resolves when nothing of a page can run before our scripts. */
  readonly ready: Promise<unknown>;
  readonly #options: Options;
  readonly #frames: FrameRecord;
  /** Frames of other sites, which have sessions of their own. */
  readonly #foreign = new Map<string, Session>();
  /** Of which of them a frame is a part. */
  readonly #sessionOfFrame = new Map<string, Session>();
  readonly #insistence = new Insistence();
  readonly #focus = new FrameFocus();
  #media: readonly MediaFeature[] = [];
  /** What the shown document proves with that a blocking call comes from our script in it. */
  #token: string | undefined;
  /** The page halts to learn the path of a file. It has no other reason to. */
  #halts = false;
  /** Blocking calls and questions of the page's scripts to the user. */
  #waits = 0;
  #isFullScreen = false;
  readonly #heartbeat = new Heartbeat({
    ask: () => this.session.send("Runtime.evaluate", { expression: "0" }),
    mayRest: () => this.#waits > 0,
    // Its window closes if the user wanted that, and else it's loaded again.
    lost: () => this.session.tell("Page.crash"),
  });

  constructor(options: Options) {
    const { connection, sessionId, targetId, parcels, files } = options;
    this.#options = options;
    this.#frames = new FrameRecord(targetId);
    const session = connection.session((event) => this.#read(event), sessionId);
    this.session = options.host ? withHost(session, options.host) : session;
    options.host?.window.keyboard.onFocusChanged((focused) =>
      options.observer.focusChanged(focused),
    );
    options.host?.window.onEdgeChanged(() => this.#showTitleBar());
    this.line = new PageLine({
      session: this.session,
      context: () => this.document,
      addParcels: (added) => parcels.addParcels(targetId, added),
      files,
    });
    this.ready = Promise.all([
      ...this.#prepare(this.session),
      this.session.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }

  get address(): string {
    return this.#frames.address;
  }

  /** Another value for every document that the page shows. */
  get document(): string | undefined {
    return this.#frames.mainContext(lineWorld);
  }

  /** Its process has ended, and no other page was loaded since. */
  get crashed(): boolean {
    return this.#options.observer.load.crashed;
  }

  async load(address: string): Promise<void> {
    const { load } = this.#options.observer;
    this.line.askBeforeLeaving(false);
    load.ask(address);
    const navigate = { url: address };
    try {
      const answer = await this.session.send<NavigationAnswer>("Page.navigate", navigate);
      // The old page is still there.
      if (answer.errorText || !answer.loaderId) this.line.askBeforeLeaving(true);
      load.answered(address, answer);
    } catch (error) {
      load.unanswered();
      throw error;
    }
  }

  reload(options: { ignoreCache: boolean }): void {
    this.line.askBeforeLeaving(false);
    this.session.tell("Page.reload", options);
  }

  /** Evaluates in the page's own world, as if the user had asked for it. */
  async evaluate(expression: string): Promise<unknown> {
    if (this.crashed) throw new Error("The page has crashed.");
    const { result, exceptionDetails } = await this.session.send<{
      result: { value?: unknown };
      exceptionDetails?: { text: string; exception?: { description?: string } };
    }>("Runtime.evaluate", {
      expression,
      uniqueContextId: this.#frames.mainContext(),
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    });
    if (!exceptionDetails) return result.value;
    throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  /** Such as "paste". It acts on the field that has the focus, in a frame, too. */
  async edit(command: string): Promise<void> {
    await this.#focus.returned;
    // A key press without a key carries the command.
    const press = { type: "rawKeyDown", commands: [command] };
    await this.session.send("Input.dispatchKeyEvent", press);
  }

  /** The user has closed a menu above the page. */
  menuClosed(): void {
    this.#focus.menuClosed(this.session, this.document);
  }

  async readBlob(address: string, maximumBytes: number): Promise<Uint8Array> {
    if (!address.startsWith("blob:")) throw new Error("The page has no such file.");
    // Without its type: the browser gives files of text types as letters, not as bytes.
    const blob = `(found) => found.blob().then((file) => file.slice())`;
    const expression = `fetch(${JSON.stringify(address)}).then(${blob})`;
    const evaluation = { expression, uniqueContextId: this.document };
    return (await readBlob(this.session, evaluation, maximumBytes)) ?? Buffer.alloc(0);
  }

  /** Shows the page as if the system had these preferences. */
  emulate(features: readonly MediaFeature[]): void {
    this.#media = features;
    for (const session of [this.session, ...this.#foreign.values()]) {
      session.tell("Emulation.setEmulatedMedia", { features });
    }
    this.#options.host?.window.emulate(features);
  }

  /**
   * Whether the document at the address may take the place of the one that is there. Only where the browser
   * doesn't ask the page itself.
   */
  mayLoad(address: string): boolean {
    const { host, observer } = this.#options;
    if (observer.load.mayLeave() !== false || address === host?.firstAddress) return true;
    observer.heldBack(observer.load.stay());
    return false;
  }

  /** Fails where the call isn't from our script in the page. */
  async answerBlockingCall(json: string): Promise<string> {
    const { token, channel, args } = JSON.parse(json) as BlockingCall;
    if (token !== this.#token) throw new Error("The call is not from the page's own line.");
    this.#waits += 1;
    try {
      return JSON.stringify(await this.#options.observer.blockingCall(channel, args));
    } catch (error) {
      // What the handler gave can't be written as JSON.
      return JSON.stringify({ error: String(error) } satisfies Outcome);
    } finally {
      this.#waits -= 1;
    }
  }

  /** The browser's page is gone. */
  end(): void {
    const { connection, parcels } = this.#options;
    this.#heartbeat.stop();
    parcels.dropParcels(this.#frames.mainFrame);
    for (const sessionId of this.#foreign.keys()) connection.forget(sessionId);
  }

  /** Gives a frame's scripts their surroundings, before any of them runs. */
  #prepare(session: Session): Promise<unknown>[] {
    const { scripts, userAgent } = this.#options;
    const { isolated, own } = scripts;
    const binding = { name: "tellShell", executionContextName: lineWorld };
    const frames = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
    // A sandboxed frame whose text stands in the page waits for nobody: it gets the scripts late.
    const runImmediately = session !== this.session;
    return [
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", binding),
      session.send("Page.addScriptToEvaluateOnNewDocument", {
        source: isolated,
        worldName: lineWorld,
        runImmediately,
      }),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: own, runImmediately }),
      session.send("Target.setAutoAttach", frames),
      ...(userAgent ? [session.send("Emulation.setUserAgentOverride", { userAgent })] : []),
    ];
  }

  #attach({ sessionId, targetInfo }: Target): void {
    const { connection } = this.#options;
    if (targetInfo.type !== "iframe") {
      // A worker or worklet. It needs nothing of ours.
      connection.release(sessionId);
      return;
    }
    const frame = connection.session((event) => {
      this.#followFrames(event);
      const { method, params } = event;
      if (method === "Runtime.bindingCalled") this.#receive(event, frame);
      if (method === "Page.frameStartedLoading") {
        this.#sessionOfFrame.set(String(params.frameId), frame);
      }
    }, sessionId);
    this.#foreign.set(sessionId, frame);
    for (const done of this.#prepare(frame)) done.catch(() => {});
    frame.tell("Emulation.setEmulatedMedia", { features: this.#media });
    frame.tell("Runtime.runIfWaitingForDebugger");
  }

  #followFrames({ method, params }: ProtocolEvent): void {
    if (method === "Target.attachedToTarget") this.#attach(params as unknown as Target);
    if (method === "Target.detachedFromTarget") {
      const sessionId = String(params.sessionId);
      const gone = this.#foreign.get(sessionId);
      for (const [frame, session] of this.#sessionOfFrame) {
        if (session === gone) this.#sessionOfFrame.delete(frame);
      }
      this.#foreign.delete(sessionId);
      this.#options.connection.forget(sessionId);
    }
  }

  #read(event: ProtocolEvent): void {
    const { method, params } = event;
    const { load } = this.#options.observer;
    const isMainFrame = params.frameId === this.#frames.mainFrame;
    this.#frames.read(event);
    this.#followFrames(event);
    switch (method) {
      case "Runtime.bindingCalled":
        this.#receive(event, this.session);
        break;
      case "Runtime.executionContextCreated":
        this.#welcome(params.context as { name: string; auxData: { frameId: string } });
        break;
      case "Runtime.executionContextsCleared":
        this.#halts = false;
        this.#focus.menuAskedFrom(undefined);
        this.#options.parcels.dropParcels(this.#frames.mainFrame);
        this.#options.observer.left();
        break;
      case "Debugger.paused":
        void this.#halted(params);
        break;
      case "Page.frameStartedNavigating":
        if (!isMainFrame || params.navigationType === "sameDocument") break;
        load.leaving(String(params.url), String(params.navigationType).startsWith("reload"));
        break;
      case "Page.frameStoppedLoading":
        if (isMainFrame) load.stopped();
        break;
      case "Page.frameNavigated":
        this.#navigated(params.frame as { id: string; url: string; unreachableUrl?: string });
        break;
      case "Page.loadEventFired":
        load.loaded();
        // A mouse with a button for it would lead back to the empty page that the window began with.
        this.session.tell("Page.resetNavigationHistory");
        // It may have changed between two pages, where nobody told.
        void this.#checkFocus();
        break;
      case "Page.javascriptDialogOpening":
        this.#waits += 1;
        if (params.type === "beforeunload") this.#answerWhetherToLeave();
        else if (this.#insistence.asks(String(params.frameId))) {
          this.#sessionOfFrame.get(String(params.frameId))?.tell("Page.crash");
        } else if (!this.#options.host) {
          // The program has dialogs of its own: here a file in one of its frames would ask in its name.
          this.session.tell("Page.handleJavaScriptDialog", { accept: false });
        }
        break;
      case "Page.javascriptDialogClosed":
        this.#waits -= 1;
        this.#insistence.answered();
        break;
      case "Inspector.targetCrashed":
        this.#heartbeat.stop();
        this.#options.connection.abandon(this.#options.sessionId);
        this.#options.observer.left();
        load.crash();
        break;
    }
  }

  #answerWhetherToLeave(): void {
    const { host, observer } = this.#options;
    // The browser has answered itself.
    if (host) return;
    const mayLeave = observer.load.mayLeave();
    const accept = mayLeave ?? observer.closeRequested();
    this.session.tell("Page.handleJavaScriptDialog", { accept });
    if (mayLeave === false) observer.heldBack(observer.load.stay());
  }

  #welcome({ name, auxData }: { name: string; auxData: { frameId: string } }): void {
    if (name !== lineWorld || auxData.frameId !== this.#frames.mainFrame) return;
    this.#options.observer.load.revived();
    this.#waits = 0;
    this.#heartbeat.start();
    this.line.open();
    this.#showTitleBar();
    // The browser asks whether a page may be left only where the user has been active.
    this.session.tell("Runtime.evaluate", { expression: "0", userGesture: true });
  }

  /** In full screen there is none. */
  setFullScreen(fullScreen: boolean): void {
    this.#isFullScreen = fullScreen;
    this.#showTitleBar();
  }

  #showTitleBar(): void {
    const { edge } = this.#options.host?.window ?? {};
    if (edge !== undefined) this.line.setTitleBar({ shown: !this.#isFullScreen, edge });
  }

  #navigated({ id, unreachableUrl }: { id: string; unreachableUrl?: string }): void {
    const { load } = this.#options.observer;
    if (id === this.#frames.mainFrame) load.arrived(unreachableUrl);
    else if (unreachableUrl) load.frameFailed(unreachableUrl);
  }

  #receive({ params }: ProtocolEvent, session: Session): void {
    const message = JSON.parse(String(params.payload)) as FromPage;
    const contextId = Number(params.executionContextId);
    const fromMainFrame = session === this.session && this.#frames.isMainFrame(contextId);
    if (!fromMainFrame && !kindsFromAnyFrame.includes(message.kind)) return;
    if (message.kind === "context-menu" || message.kind === "keys") {
      this.#focus.menuAskedFrom(fromMainFrame ? undefined : { session, contextId });
    }
    switch (message.kind) {
      case "opened":
        this.#token = message.token;
        break;
      case "title":
        this.#options.host?.window.tell("setTitle", message.title);
        break;
      case "keyboard-wanted":
        this.#options.host?.window.keyboard.wantedByProgram();
        break;
      case "title-bar":
        this.#options.host?.window.tell("setTitleBar", message.bar);
        break;
      case "file-path":
        this.#halts = true;
        break;
      case "files-expected":
        this.session.tell(message.expected ? "Debugger.enable" : "Debugger.disable");
        break;
      case "focus-changed":
        // Whoever has clicked there may be led elsewhere by that at once.
        if (message.focused) this.#focusMoved(true);
        else void this.#checkFocus();
        break;
      default:
        this.#options.observer.message(message, fromMainFrame);
    }
  }

  /** A page has the focus, too, while one of its frames has it. */
  async #checkFocus(): Promise<void> {
    const focused = await this.evaluate("document.hasFocus()").catch(() => undefined);
    if (focused !== undefined) this.#focusMoved(focused === true);
  }

  #focusMoved(focused: boolean): void {
    const { host, observer } = this.#options;
    if (host) host.window.keyboard.moved(host.id, focused);
    else observer.focusChanged(focused);
  }

  async #halted(params: Record<string, unknown>): Promise<void> {
    const [frame] = params.callFrames as { callFrameId: string }[];
    // The page halts in a function that has these two variables.
    const evaluate = (expression: string) =>
      this.session.send<{ result: { objectId: string } }>("Debugger.evaluateOnCallFrame", {
        callFrameId: frame?.callFrameId,
        expression,
      });
    try {
      if (!this.#halts) return;
      const { objectId } = (await evaluate("file")).result;
      const { path } = await this.session.send<{ path: string }>("DOM.getFileInfo", { objectId });
      await evaluate(`path = ${JSON.stringify(path)}`);
    } catch {
      // Something else than a file, or one that has no path: the page gets an empty text.
    } finally {
      this.#halts = false;
      this.session.tell("Debugger.resume");
    }
  }
}

/** What is meant for a page's window goes there. The browser takes frames away with `Page.reload`. */
function withHost(session: Session, { window, id }: PageHost): Session {
  const own: Record<string, (params?: Record<string, unknown>) => unknown> = {
    "Page.close": () => window.session.send("Page.close"),
    "Page.reload": () => window.call("act", id, { name: "reload" }),
    "Emulation.setDeviceMetricsOverride": (params) => {
      window.tell("setScale", Number(params?.scale ?? 1));
      return session.send("Emulation.setDeviceMetricsOverride", params);
    },
  };
  const send = async <Result>(method: string, params?: Record<string, unknown>) =>
    own[method] ? ((await own[method](params)) as Result) : session.send<Result>(method, params);
  return {
    ...session,
    send,
    tell: (method, params) => void send(method, params).catch(() => {}),
  };
}
