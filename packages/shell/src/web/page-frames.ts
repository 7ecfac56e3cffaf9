import type { Connection, EventHandler, ProtocolEvent, Session } from "../browser/connection.ts";
import type { MediaFeature } from "../page/page.ts";
import type { FromWeb, WebPageCalls } from "../in-page/web/messages.ts";
import type { BrowserIdentity } from "./browser-identity.ts";
import watch from "../in-page/web/watch.ts?script";

/** The world in every frame in which our script runs. */
const ownWorld = "shell";

interface Options {
  connection: Connection;
  session: Session;
  mainFrame: string;
  /** What the page shall take for the system's preferences. */
  media: () => readonly MediaFeature[];
  identity: BrowserIdentity | undefined;
  onMessage(message: FromWeb, place: FramePlace): void;
}

/** Where in a page a message came from. */
export interface FramePlace {
  session: Session;
  contextId: number;
  isMain: boolean;
}

interface Evaluated {
  result: { value?: unknown };
  exceptionDetails?: { text: string; exception?: { description?: string } };
}

interface AttachedFrame {
  sessionId: string;
  targetInfo: { type: string; targetId: string };
}

/** The frames of a page of the web, those of other sites included, and our scripts in them. */
export class PageFrames {
  readonly #options: Options;
  /** Frames of other sites, which have sessions of their own, by those. */
  readonly #foreign = new Map<string, { session: Session; frameId: string }>();
  /** All frames of the page, and the sessions that know them. */
  readonly #frames = new Map<string, Session>();

  constructor(options: Options) {
    this.#options = options;
    this.#frames.set(options.mainFrame, options.session);
  }

  /** Resolves when no page can run before our script. */
  prepare(sessionId: string, session = this.#options.session): Promise<unknown> {
    const { connection, identity } = this.#options;
    connection.ignoreConsole(sessionId);
    return Promise.all([
      identity && session.send("Emulation.setUserAgentOverride", { ...identity }),
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", {
        name: "tellShell",
        executionContextName: ownWorld,
      }),
      session.send("Page.addScriptToEvaluateOnNewDocument", {
        source: watch,
        worldName: ownWorld,
        runImmediately: true,
      }),
      session.send("Emulation.setEmulatedMedia", { features: this.#options.media() }),
      session.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
      }),
    ]);
  }

  /** The preferences have changed. */
  showMedia(): void {
    const features = this.#options.media();
    const foreign = Array.from(this.#foreign.values(), ({ session }) => session);
    for (const session of [this.#options.session, ...foreign]) {
      session.tell("Emulation.setEmulatedMedia", { features });
    }
  }

  /** The main one comes first. */
  get ids(): readonly string[] {
    return [...this.#frames.keys()];
  }

  has(frameId: string): boolean {
    return this.#frames.has(frameId);
  }

  /** Every session hears of its own frames. */
  read({ method, params }: ProtocolEvent, session = this.#options.session): void {
    switch (method) {
      case "Runtime.bindingCalled": {
        const contextId = Number(params.executionContextId);
        const isMain = session === this.#options.session;
        const message = JSON.parse(String(params.payload)) as FromWeb;
        this.#options.onMessage(message, { session, contextId, isMain });
        break;
      }
      case "Page.frameAttached":
        this.#frames.set(String(params.frameId), session);
        break;
      case "Page.frameDetached":
        // One that another process takes over stays.
        if (params.reason === "remove") this.#frames.delete(String(params.frameId));
        break;
      case "Target.attachedToTarget":
        this.#attach(params as unknown as AttachedFrame);
        break;
      case "Target.detachedFromTarget":
        this.#forget(String(params.sessionId));
        break;
    }
  }

  end(): void {
    for (const sessionId of this.#foreign.keys()) this.#forget(sessionId);
  }

  /** Gives what the script evaluates to in the frame: in the page's world, or in the named one. */
  async evaluate(script: string, world?: string, frameId = this.#options.mainFrame) {
    const session = this.#frames.get(frameId) ?? this.#options.session;
    const context = world && {
      contextId: (
        await session.send<{ executionContextId: number }>("Page.createIsolatedWorld", {
          frameId,
          worldName: world,
        })
      ).executionContextId,
    };
    const { result, exceptionDetails } = await session.send<Evaluated>("Runtime.evaluate", {
      expression: script,
      ...context,
      awaitPromise: true,
      returnByValue: true,
    });
    if (!exceptionDetails) return result.value;
    throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  async evaluateEverywhere(script: string, world?: string): Promise<unknown> {
    const others = [...this.#frames.keys()].filter((id) => id !== this.#options.mainFrame);
    const runs = others.map((frameId) => this.evaluate(script, world, frameId));
    const [main] = await Promise.all([this.evaluate(script, world), Promise.allSettled(runs)]);
    return main;
  }

  /** Calls what our script has in a frame. */
  ask<Name extends keyof WebPageCalls>(
    name: Name,
    args: Parameters<WebPageCalls[Name]>,
    frameId: string,
  ): Promise<ReturnType<WebPageCalls[Name]>> {
    const answer = this.evaluate(callOf(name, args), ownWorld, frameId);
    return answer as Promise<ReturnType<WebPageCalls[Name]>>;
  }

  /** The same, where a message came from. */
  tell<Name extends keyof WebPageCalls>(
    name: Name,
    args: Parameters<WebPageCalls[Name]>,
    { session, contextId }: FramePlace,
  ): void {
    session.tell("Runtime.evaluate", { expression: callOf(name, args), contextId });
  }

  #attach({ sessionId, targetInfo }: AttachedFrame): void {
    const { connection } = this.#options;
    if (targetInfo.type !== "iframe") {
      // Workers, too, wait until somebody lets them go on, even where nobody asked for them.
      connection.release(sessionId);
      return;
    }
    const hear: EventHandler = (event) => this.read(event, session);
    const session = connection.session(hear, sessionId);
    this.#foreign.set(sessionId, { session, frameId: targetInfo.targetId });
    this.#frames.set(targetInfo.targetId, session);
    this.prepare(sessionId, session).catch(() => {});
    session.tell("Runtime.runIfWaitingForDebugger");
  }

  #forget(sessionId: string): void {
    const { session, frameId } = this.#foreign.get(sessionId) ?? {};
    this.#foreign.delete(sessionId);
    this.#options.connection.forget(sessionId);
    if (frameId && this.#frames.get(frameId) === session) this.#frames.delete(frameId);
  }
}

const callOf = (name: string, args: readonly unknown[]) =>
  `webPage.${name}(${args.map((arg) => JSON.stringify(arg)).join()})`;
