import type { Connection, Session } from "../browser/connection.ts";
import { Listeners } from "../listeners.ts";
import type { PageProtocol } from "../views.ts";

interface Options {
  connection: Connection;
  browser: Session;
  targetId: string;
  /** A key or click goes to the page. */
  onInput: () => void;
  /** A click may have taken the keyboard there, also while the user writes in another page. */
  returnKeyboard: () => void;
  /** Has the page get the keys that are pressed meanwhile. */
  withKeyboard: <Result>(press: () => Promise<Result>) => Promise<Result>;
}

/** How long after a command of ours what the page tells of the user's hand may still be its doing. */
const echo = 50;

/** A line to the page of its own, for whoever works in it. */
export class OwnProtocol implements PageProtocol {
  readonly #options: Options;
  readonly #events = new Listeners<[string, Record<string, unknown>]>();
  readonly onEvent = this.#events.add;
  #sessionId: string | undefined;
  #session: Session | undefined;
  /** Keys and clicks that are on their way through here. */
  #inputs = 0;

  constructor(options: Options) {
    this.#options = options;
  }

  get attached(): boolean {
    return this.#session !== undefined;
  }

  /** Whether a key or click in the page may be one that was sent through here. */
  get sendsInput(): boolean {
    return this.#inputs > 0;
  }

  async attach(): Promise<void> {
    if (this.#session) throw new Error("Somebody else works in the page.");
    const { browser, connection, targetId } = this.#options;
    const target = { targetId, flatten: true };
    const { sessionId } = await browser.send<{ sessionId: string }>(
      "Target.attachToTarget",
      target,
    );
    this.#sessionId = sessionId;
    this.#session = connection.session(
      ({ method, params }) => this.#events.emit(method, params),
      sessionId,
    );
  }

  detach(): void {
    const { browser, connection } = this.#options;
    const sessionId = this.#sessionId;
    this.#session = undefined;
    this.#sessionId = undefined;
    if (sessionId === undefined) return;
    browser.tell("Target.detachFromTarget", { sessionId });
    connection.forget(sessionId);
  }

  async send<Result = unknown>(method: string, params?: Record<string, unknown>): Promise<Result> {
    const session = this.#session;
    if (!session) throw new Error("The line to the page is closed.");
    if (!method.startsWith("Input.")) return session.send<Result>(method, params);
    this.#inputs += 1;
    const { onInput, returnKeyboard, withKeyboard } = this.#options;
    const act = () => session.send<Result>(method, params);
    const isClick = params?.type === "mousePressed";
    if (isClick || params?.type === "keyDown") onInput();
    try {
      if (method === "Input.dispatchKeyEvent") return await withKeyboard(act);
      const answer = act();
      if (isClick) returnKeyboard();
      return await answer;
    } finally {
      if (isClick) returnKeyboard();
      setTimeout(() => (this.#inputs -= 1), echo).unref();
    }
  }
}
