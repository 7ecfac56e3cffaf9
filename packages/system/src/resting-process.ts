import { settlesWithin } from "./limits.ts";
import { launch, type LaunchOptions, type OwnedProcess } from "./owned-process.ts";
import { programFolder } from "./program-folder.ts";

/** The script is too long for a command line, so it comes as the first message. */
const takeScript = "process.once('message', (script) => (0, eval)(script))";
const exitMs = 1200;

export interface RestingProcessOptions {
  script: string;
  /** For Node. */
  flags?: readonly string[];
  place: () => Pick<LaunchOptions, "cwd" | "env">;
  /** How long it waits for more to do before it ends, in milliseconds. */
  restMs: number;
  onMessage: (message: unknown) => void;
  /** It has ended by itself: nobody will answer what it was asked. */
  onLost: () => void;
}

/** A script of ours in a process of its own, which starts when it is needed and ends when it isn't for a while. */
export class RestingProcess {
  readonly #options: RestingProcessOptions;
  #process: OwnedProcess | undefined;
  #closing: Promise<void> | undefined;
  #rest: NodeJS.Timeout | undefined;

  constructor(options: RestingProcessOptions) {
    this.#options = options;
  }

  get isClosed(): boolean {
    return this.#closing !== undefined;
  }

  /** Starts the process if it rests. */
  ask(message: object, onSent: (error: Error | null) => void = () => {}): void {
    clearTimeout(this.#rest);
    this.#process ??= this.#start();
    this.#process.child.send(message, onSent);
  }

  /** Answers what it has asked us, if it is still there. */
  answer(message: object): void {
    this.#process?.child.send(message, () => {});
  }

  /** Nobody waits for it now. */
  rest(): void {
    clearTimeout(this.#rest);
    if (this.#closing) return;
    this.#rest = setTimeout(() => {
      const resting = this.#process;
      this.#process = undefined;
      if (resting?.child.connected) resting.child.disconnect();
    }, this.#options.restMs).unref();
  }

  close(): Promise<void> {
    this.#closing ??= this.#end();
    return this.#closing;
  }

  async #end(): Promise<void> {
    clearTimeout(this.#rest);
    const ending = this.#process;
    if (!ending) return;
    if (ending.child.connected) ending.child.disconnect();
    if (!(await settlesWithin(ending.exited, exitMs))) await ending.stop();
  }

  #start(): OwnedProcess {
    const { script, flags = [], place, onMessage, onLost } = this.#options;
    const args = [...flags, "-e", takeScript, programFolder];
    const started = launch(process.execPath, args, { ...place(), messages: true });
    started.stdout.resume();
    started.stderr.resume();
    started.child.on("message", onMessage);
    started.child.send(script, () => {});
    void started.exited.finally(() => {
      if (this.#process !== started) return;
      this.#process = undefined;
      onLost();
    });
    return started;
  }
}
