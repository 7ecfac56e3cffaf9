import type { UsageCoverage } from "@zundra/protocol/records/usage";
import { type Clock, systemClock } from "@zundra/system/clock";
import { CancelledError } from "@zundra/system/limits";
import type {
  NativeImport,
  NativeImportOptions,
  NativeUsageImporter,
} from "./native-usage-importer.ts";

/** Between automatic passes: when all was read, and when a limit ended the last one. */
const pauses = { usual: 30_000, goingOn: 1000 };
const automatic = { enabled: true, maxFiles: 1000, maxBytes: 16 * 1024 * 1024 };

export interface NativeUsageSyncOptions {
  onUpdated: () => void;
  /** An automatic pass has failed. */
  onProblem: (error: unknown) => void;
  clock?: Clock;
}

interface Pass {
  isAutomatic: boolean;
  cancel: () => void;
  result: Promise<NativeImport>;
}

/** Imports again and again while the user wants that, one pass at a time. */
export class NativeUsageSync {
  readonly #importer: Pick<NativeUsageImporter, "import">;
  readonly #options: NativeUsageSyncOptions;
  readonly #clock: Clock;
  #isEnabled = false;
  #isStopped = false;
  #pass: Pass | undefined;
  #cancelNext: (() => void) | undefined;

  constructor(importer: Pick<NativeUsageImporter, "import">, options: NativeUsageSyncOptions) {
    this.#importer = importer;
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  setEnabled(isEnabled: boolean): void {
    if (this.#isStopped || isEnabled === this.#isEnabled) return;
    this.#isEnabled = isEnabled;
    this.#cancelNext?.();
    if (isEnabled) this.#runAutomatically();
    else if (this.#pass?.isAutomatic) this.#pass.cancel();
  }

  /** A pass that runs already answers for the new one. */
  async import(options: NativeImportOptions): Promise<UsageCoverage[]> {
    if (this.#isStopped) throw new Error("Local history syncing has stopped.");
    return (await (this.#pass ?? this.#begin(options, false)).result).rows;
  }

  /** Completes when nothing is read any more. It can be enabled again. */
  async suspend(): Promise<void> {
    this.#isEnabled = false;
    this.#cancelNext?.();
    this.#pass?.cancel();
    await this.#pass?.result.catch(() => undefined);
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    await this.suspend();
  }

  /** After a quit that failed. */
  resume(): void {
    this.#isStopped = false;
  }

  #runAutomatically(): void {
    if (this.#pass) return;
    this.#begin(automatic, true).result.catch((error: unknown) => {
      if (this.#isEnabled) this.#options.onProblem(error);
    });
  }

  #begin(options: NativeImportOptions, isAutomatic: boolean): Pass {
    this.#cancelNext?.();
    const controller = new AbortController();
    const pass: Pass = {
      isAutomatic,
      cancel: () => controller.abort(new CancelledError("Usage import cancelled.")),
      result: this.#importer.import(options, controller.signal),
    };
    this.#pass = pass;
    const end = (pause: number) => {
      this.#pass = undefined;
      if (!this.#isEnabled) return;
      this.#cancelNext = this.#clock.after(pause, () => this.#runAutomatically());
    };
    const { result } = pass;
    result
      .then(({ isCut }) => end(isCut ? pauses.goingOn : pauses.usual))
      .catch(() => end(pauses.usual));
    result.then(this.#options.onUpdated, () => undefined);
    return pass;
  }
}
