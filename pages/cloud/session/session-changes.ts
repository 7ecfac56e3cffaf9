import type { ServerMessage, SessionDocument, SessionEvent } from "@zundra/protocol/session";
import type { CachedSummary } from "../cache/cached-summary.ts";
import { WorkspaceHttpError } from "./http-errors.ts";

/** What can be out of step with the service. */
export type SyncSource = "stream" | "index" | "outbox";

/** What the session client tells its listeners. */
export type WorkspaceSessionChange =
  /** `event` is what made it another one, where that was a single event of the stream. */
  | { type: "document"; document: SessionDocument; event?: SessionEvent }
  /** Nobody has opened the chat for long: it isn't followed any more. */
  | { type: "left"; chatId: string }
  /**
   * The cached list of chats is another one now. `removed` are those known to be gone, `changed` all
   * others that have come or changed; where it is absent, nobody knows which these are.
   */
  | { type: "index"; removed?: readonly string[]; changed?: readonly CachedSummary[] }
  /** The service says that something else of the workspace changed. */
  | { type: "workspace" }
  | { type: "reconnected" }
  | {
      type: "attention";
      message: Extract<ServerMessage, { type: "attention.notice" | "attention.dismiss" }>;
    }
  /** Messages will not go out; `outbox.refused()` has them, `outbox.withdraw` takes one back. */
  | { type: "refused"; chatId: string }
  | { type: "error"; source: SyncSource; message: string }
  | { type: "recovered"; source: SyncSource };

/** The service says on the stream that it can't serve something. */
export class StreamError extends Error {
  constructor(code: string) {
    super(`Zundra workspace stream: ${code}`);
  }
}

type Listener = (change: WorkspaceSessionChange) => void;

/** Tells the listeners what changed, and what is out of step, until the client is disposed. */
export class SessionChanges {
  readonly #listeners = new Set<Listener>();
  readonly #issues = new Set<SyncSource>();
  readonly #signal: AbortSignal;

  constructor(signal: AbortSignal) {
    this.#signal = signal;
    signal.addEventListener("abort", () => this.#listeners.clear());
  }

  readonly onChange = (listener: Listener): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  emit(change: WorkspaceSessionChange): void {
    for (const listener of this.#listeners) {
      if (!this.#signal.aborted) listener(change);
    }
  }

  report(source: SyncSource, error: unknown): void {
    const message =
      error instanceof WorkspaceHttpError || error instanceof StreamError
        ? error.message
        : "Zundra workspace synchronization failed.";
    this.#issues.add(source);
    this.emit({ type: "error", source, message });
  }

  recover(source: SyncSource): void {
    if (this.#issues.delete(source)) this.emit({ type: "recovered", source });
  }
}
