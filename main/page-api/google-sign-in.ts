import type { GoogleAccountState } from "@zundra/protocol/records/google-account";
import { isCancellation } from "@zundra/system/limits";
import type { OpenWindows } from "../open-windows.ts";
import type { ZundraGoogleAccount } from "../workbench/google/account/google-account.ts";
import type { DownloadProgress } from "../workbench/provisioning/preparation-progress.ts";

export interface GoogleSignInOptions {
  windows: Pick<OpenWindows, "broadcast">;
  account: Pick<ZundraGoogleAccount, "connect" | "stop">;
  hasEngine: () => Promise<boolean>;
  /** Fetches the engine, and settles when it can work. */
  prepareEngine: (signal: AbortSignal) => Promise<unknown>;
}

export interface SignInProgress extends DownloadProgress {
  phase: string;
}

interface Attempt {
  controller: AbortController;
  /** The engine is fetched for it. */
  preparation?: Promise<unknown>;
}

/** The one attempt to connect a Google account. A newer one takes the place of the older. */
export class GoogleSignIn {
  readonly #options: GoogleSignInOptions;
  #attempt: Attempt | undefined;
  /** What a window sees that comes to it later. */
  #progress: SignInProgress | undefined;

  constructor(options: GoogleSignInOptions) {
    this.#options = options;
  }

  /** The engine tells how far its download has come; windows see it while it is for a sign-in. */
  hearPreparation({ phase, downloadedBytes, totalBytes, percent }: SignInProgress): void {
    if (!this.#attempt?.preparation) return;
    this.#tell({
      phase,
      ...(downloadedBytes !== undefined && { downloadedBytes }),
      ...(totalBytes !== undefined && { totalBytes }),
      ...(percent !== undefined && { percent }),
    });
  }

  async connect(): Promise<GoogleAccountState & { cancelled?: boolean }> {
    const { account, hasEngine, prepareEngine } = this.#options;
    this.#attempt?.controller.abort();
    const attempt: Attempt = { controller: new AbortController() };
    const { signal } = attempt.controller;
    this.#attempt = attempt;
    try {
      if (!(await hasEngine())) {
        signal.throwIfAborted();
        if (this.#progress) this.#tell(this.#progress);
        attempt.preparation = prepareEngine(signal);
        await attempt.preparation;
        delete attempt.preparation;
      }
      signal.throwIfAborted();
      this.#tell({ phase: "signing-in" });
      const state = await account.connect();
      signal.throwIfAborted();
      return state;
    } catch (error) {
      if (signal.aborted || isCancellation(error)) return { connected: false, cancelled: true };
      throw error;
    } finally {
      if (this.#attempt === attempt) {
        this.#attempt = undefined;
        this.#tell({ phase: "idle" });
      }
    }
  }

  async cancel(): Promise<void> {
    const attempt = this.#attempt;
    attempt?.controller.abort();
    await attempt?.preparation?.catch(() => undefined);
    this.#tell({ phase: "cancelled" });
    await this.#options.account.stop();
  }

  #tell(progress: SignInProgress): void {
    const isOver = progress.phase === "idle" || progress.phase === "cancelled";
    this.#progress = isOver ? undefined : progress;
    this.#options.windows.broadcast("google-account:setup-progress", progress);
  }
}
