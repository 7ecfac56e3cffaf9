import { homedir } from "node:os";
import type { Application, CancellableEvent } from "./desktop-shell.ts";
import { cancellableEvent, Listeners } from "./listeners.ts";
import { lockInstance, type InstanceLock } from "./single-instance.ts";
import { failAtStart } from "./system/fail-at-start.ts";
import { readLanguages } from "./system/languages.ts";
import { registerScheme } from "./system/register-scheme.ts";
import { findDataFolder, findUserFolders } from "./system/user-folders.ts";

export interface ApplicationFacts {
  name: string;
  version: string;
  packaged: boolean;
  resourcesFolder: string;
  /** What starts the program: the system opens its addresses with it. */
  command: readonly string[];
}

interface Options {
  facts: ApplicationFacts;
  engineVersion: () => string;
  userAgent: { get: () => string; set: (text: string) => void };
  start: (profileFolder: string) => Promise<void>;
  /** Ends all that the shell has started. */
  stop: () => Promise<void>;
  showAbout: Application["showAbout"];
  /** Ends the process. */
  exit: (code: number) => void;
}

type SecondInstanceListener = Parameters<Application["onSecondInstance"]>[0];

const quitSignals = ["SIGTERM", "SIGINT", "SIGHUP"] as const;

export class ShellApplication implements Application {
  readonly name: string;
  readonly version: string;
  readonly shellVersion = "1.0.0";
  readonly packaged: boolean;
  readonly resourcesFolder: string;
  readonly homeFolder = homedir();
  readonly downloadsFolder = findUserFolders().downloads;
  readonly preferredLanguages = readLanguages();
  readonly showAbout: Application["showAbout"];
  readonly failAtStart = failAtStart;

  readonly #options: Options;
  readonly #secondInstance = new Set<{ listener: SecondInstanceListener }>();
  readonly #allWindowsClosed = new Listeners();
  readonly #beforeQuit = new Listeners<[CancellableEvent]>();
  readonly #browserLost = new Listeners<[string]>();
  readonly onAllWindowsClosed = this.#allWindowsClosed.add;
  readonly onBeforeQuit = this.#beforeQuit.add;
  readonly onBrowserLost = this.#browserLost.add;
  // No system knows a program that runs in Node by its bundle: both come as second starts.
  readonly onAddressOpened = new Listeners<[string]>().add;
  readonly onActivated = new Listeners().add;
  /** Starts that came before anyone listened. */
  #missedStarts: (readonly string[])[] = [];
  #lock: InstanceLock | undefined;
  #ending = false;

  constructor(options: Options) {
    const { name, version, packaged, resourcesFolder } = options.facts;
    this.#options = options;
    this.name = name;
    this.version = version;
    this.packaged = packaged;
    this.resourcesFolder = resourcesFolder;
    this.showAbout = options.showAbout;
  }

  get engineVersion(): string {
    return this.#options.engineVersion();
  }

  get userAgent(): string {
    return this.#options.userAgent.get();
  }

  set userAgent(text: string) {
    this.#options.userAgent.set(text);
  }

  async requestSingleInstance(folder: string, args: readonly string[]): Promise<boolean> {
    const { name } = this;
    this.#lock = await lockInstance({ folder, args, name, onStart: (args) => this.#takes(args) });
    return this.#lock !== undefined;
  }

  onSecondInstance(listener: SecondInstanceListener): () => void {
    const missed = this.#missedStarts;
    this.#missedStarts = [];
    for (const args of missed) listener(args);
    const entry = { listener };
    this.#secondInstance.add(entry);
    return () => void this.#secondInstance.delete(entry);
  }

  async start({ profileFolder }: { profileFolder: string }): Promise<void> {
    for (const signal of quitSignals) process.on(signal, this.quit);
    try {
      await this.#options.start(profileFolder);
    } catch (error) {
      // Whoever ends the program meanwhile need not hear that it didn't start.
      if (this.#ending) await new Promise(() => {});
      throw error;
    }
  }

  readonly quit = (): void => {
    if (this.#ending) return;
    const event = cancellableEvent();
    this.#beforeQuit.emit(event);
    if (event.defaultPrevented) return;
    this.#ending = true;
    void this.#end();
  };

  registerScheme(scheme: string): boolean {
    const { name, command } = this.#options.facts;
    return registerScheme({ scheme, name, command, dataFolder: findDataFolder() });
  }

  allWindowsClosed(): void {
    if (!this.#ending) this.#allWindowsClosed.emit();
  }

  browserLost(reason: string): void {
    if (this.#browserLost.size > 0) this.#browserLost.emit(reason);
    else this.quit();
  }

  /** Another start of the program has come. Answers whether this one is there for it. */
  #takes(args: readonly string[]): boolean {
    if (this.#ending) return false;
    if (this.#secondInstance.size === 0) this.#missedStarts.push(args);
    const answers = Array.from(this.#secondInstance, ({ listener }) => {
      try {
        return listener(args);
      } catch (error) {
        console.error(error);
        return true;
      }
    });
    return !answers.includes(false);
  }

  async #end(): Promise<void> {
    try {
      await this.#options.stop();
    } finally {
      this.#lock?.close();
      for (const signal of quitSignals) process.off(signal, this.quit);
      this.#options.exit(0);
    }
  }
}
