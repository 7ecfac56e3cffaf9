import { randomUUID } from "node:crypto";
import { BRIDGE_API_VERSION, checkUiVersion, supportsBridge } from "@zundra/protocol/ui-bundle";
import { compareVersions } from "@zundra/protocol/versions";
import { Listeners } from "@zundra/shell/listeners";
import { type Clock, steadyClock } from "@zundra/system/clock";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { sha256 } from "@zundra/system/sha256";
import { oneByOne } from "../../../one-by-one.ts";
import type { PageBundle, PageBundles, PageTrial } from "../../../windows/page-loader.ts";
import {
  type BundleState,
  BundleStateFile,
  mostAttempts,
  wasCutOff,
  withConfirmed,
  withoutBlame,
  withoutBroken,
  withTrial,
} from "./bundle-state.ts";
import { InstalledPages } from "./installed-pages.ts";
import { releaseKey, type ReleaseSource } from "./release.ts";
import { ReleaseHost } from "./release-host.ts";

export interface PageBundleOptions {
  /** The application-support folder. */
  home: string;
  /** The page that the program came with. */
  factoryPage: string;
  factoryVersion: string;
  /** The release host: scheme and name alone. */
  origin: string;
  /** Ours: only what its other half has signed is ever shown. */
  publicKey: string;
  /** Opens the folder with a version's pages to windows. */
  serve: (version: string, folder: string) => void;
  clock?: Clock;
}

export type StageResult =
  | { status: "broken" | "incompatible" | "current" | "rollout"; version: string }
  | { status: "ready"; version: string; downloaded: number; reused: number };

/** How long a page may take to load, and as long again to tell that it is drawn. */
const trialMs = 8000;
/** Windows can share a process, and then lose their pages together. */
const sameCrashMs = 2000;
const channel = "stable";

/**
 * Fetches newer pages, and decides which ones windows show. New ones are on trial until they have told that they are
 * drawn; those that fail never come back, and the program's own are always there.
 */
export class PageBundleManager implements PageBundles {
  readonly #options: PageBundleOptions;
  readonly #clock: Clock;
  readonly #source: ReleaseSource;
  readonly #state: BundleStateFile;
  readonly #installed: InstalledPages;
  readonly #run = randomUUID();
  #requests = new AbortController();
  readonly #inTurn = oneByOne();
  readonly #factory: PageBundle;
  readonly #rolledBack = new Listeners();
  /** New pages didn't prove themselves. */
  readonly onRolledBack = this.#rolledBack.add;
  /** What the windows of this run show. */
  #entry: PageBundle | undefined;
  #checking: Promise<StageResult> | undefined;
  #crashedAt = -Infinity;

  constructor(options: PageBundleOptions) {
    this.#options = options;
    this.#clock = options.clock ?? steadyClock;
    const { home, origin, publicKey, factoryPage, factoryVersion } = options;
    checkUiVersion(factoryVersion);
    if (!origin.startsWith("https://") || new URL(origin).origin !== origin) {
      throw new Error("Invalid signed UI release origin");
    }
    this.#source = { origin, channel, publicKey: releaseKey(publicKey) };
    const root = privateRuntimeDirectory(home, ["ui-bundles"]);
    this.#state = new BundleStateFile(root);
    this.#installed = new InstalledPages(root, this.#source);
    this.#factory = { path: factoryPage };
  }

  entry(): PageBundle {
    return this.#entry ?? this.#factory;
  }

  /** Waits for new pages, unless the program works. */
  get prepared(): string | null {
    return this.#state.read().prepared ?? null;
  }

  /** Decides what this run shows; `entry` gives it then. */
  choose(): Promise<PageBundle> {
    return this.#inTurn(() => this.#choose(true));
  }

  /** Turns this run to the pages that wait. Nothing when there are none, or something is at work. */
  activatePrepared(isBusy: () => boolean): Promise<PageBundle | undefined> {
    return this.#inTurn(async () => {
      const { prepared } = this;
      if (isBusy() || prepared === null) return undefined;
      const shown = this.#entry;
      this.#entry = undefined;
      try {
        const bundle = await this.#choose(true);
        if (this.#state.read().broken.includes(prepared)) this.#rolledBack.emit();
        return bundle;
      } catch (error) {
        // All windows go on with the same pages.
        this.#entry = shown;
        throw error;
      }
    });
  }

  arm(version: string, rolledBack: (bundle: PageBundle) => void): PageTrial {
    const condemn = () =>
      void this.#inTurn(async () => {
        this.#condemn(version);
        rolledBack(await this.#choose(false));
        this.#rolledBack.emit();
      }).catch((error: unknown) => this.#giveUp(error, rolledBack));
    let end = this.#clock.after(trialMs, condemn);
    return {
      loaded: () => {
        end();
        end = this.#clock.after(trialMs, condemn);
      },
      end: () => end(),
    };
  }

  ready(version: string): void {
    const state = this.#state.read();
    const isOnTrial = state.trial?.bundle === version && state.trial.process === this.#run;
    if (isOnTrial && !state.broken.includes(version)) {
      this.#state.save(withConfirmed(state, version));
    }
  }

  async crash(version: string): Promise<PageBundle> {
    try {
      return await this.#inTurn(() => {
        const isCounted = this.#clock.now() - this.#crashedAt < sameCrashMs;
        if (isCounted) return this.#choose(false);
        this.#crashedAt = this.#clock.now();
        const state = this.#state.read();
        const known = state.trial?.bundle === version ? state.trial : undefined;
        const attempts = (known?.attempts ?? 0) + 1;
        if (attempts >= mostAttempts) {
          this.#condemn(version);
          this.#rolledBack.emit();
        } else {
          const trial = { bundle: version, attempts, process: this.#run, startedAt: Date.now() };
          this.#state.save({ ...state, trial });
          this.#entry = undefined;
        }
        return this.#choose(false);
      });
    } catch (error) {
      return this.#giveUp(error);
    }
  }

  /** Looks for newer pages and fetches them. */
  check(): Promise<StageResult> {
    this.#checking ??= this.#stage().finally(() => {
      this.#checking = undefined;
    });
    return this.#checking;
  }

  /** Ends all requests. The next check begins anew. */
  stop(): void {
    this.#requests.abort();
    this.#requests = new AbortController();
    try {
      const state = this.#state.read();
      if (state.trial?.process === this.#run) this.#state.save(withoutBlame(state));
    } catch (error) {
      console.error("The trial of newer pages can't be ended:", error);
    }
  }

  /** What can't be read or written can't be trusted either: the program's own pages are good. */
  #giveUp(error: unknown, use: (bundle: PageBundle) => void = () => {}): PageBundle {
    console.error("The program shows its own pages:", error);
    this.#entry = this.#factory;
    use(this.#factory);
    return this.#factory;
  }

  #condemn(version: string): void {
    this.#state.save(withoutBroken(this.#state.read(), version));
    this.#entry = undefined;
  }

  async #choose(mayActivate: boolean): Promise<PageBundle> {
    // Each failure makes one less to choose from.
    for (let tries = 0; this.#entry === undefined && tries < 4; tries += 1) {
      const state = this.#state.read();
      const { trial, broken } = state;
      const version =
        trial?.bundle ?? (mayActivate ? state.prepared : undefined) ?? state.confirmed;
      if (version === undefined || this.#isOlderThanFactory(version)) break;
      if (broken.includes(version) || this.#hasFailed(trial)) {
        this.#condemn(version);
        continue;
      }
      const bundle = await this.#installed.checked(version).catch((error: unknown) => {
        console.error(`The pages of version ${version} can't be used:`, error);
      });
      if (!bundle) {
        this.#condemn(version);
        continue;
      }
      // A full disk is no fault of the pages: this fails, and they are tried again by the next run.
      if (trial?.process !== this.#run) {
        this.#state.save(withTrial(this.#state.read(), version, this.#run, Date.now()));
      }
      this.#options.serve(version, this.#installed.folderOf(version));
      this.#entry = bundle;
    }
    return (this.#entry ??= this.#factory);
  }

  readonly #isOlderThanFactory = (version: string) =>
    compareVersions(version, this.#options.factoryVersion) < 0;

  /** Earlier runs have shown it, and it never told that it was drawn. */
  #hasFailed(trial: BundleState["trial"]): boolean {
    if (!trial || trial.process === this.#run) return false;
    return trial.attempts >= mostAttempts && !wasCutOff(trial.startedAt, Date.now());
  }

  async #stage(): Promise<StageResult> {
    const host = new ReleaseHost(this.#source, this.#requests.signal);
    const manifest = await host.manifest();
    const version = manifest.bundleVersion;
    const state = this.#state.read();
    if (state.broken.includes(version)) return { status: "broken", version };
    if (!supportsBridge(manifest, BRIDGE_API_VERSION)) return { status: "incompatible", version };
    if (!this.#isNews(version, state)) return { status: "current", version };
    if (bucketOf(state.device) >= manifest.rolloutPercentage) return { status: "rollout", version };

    const { confirmed } = state;
    const base = confirmed === undefined ? undefined : () => this.#installed.archiveOf(confirmed);
    const { archive, ...counts } = await host.archive(manifest, base);
    await this.#installed.install(manifest, archive);
    return this.#inTurn(() => {
      // Much may have happened meanwhile.
      const now = this.#state.read();
      if (now.broken.includes(version)) return { status: "broken", version };
      if (!this.#isNews(version, now)) return { status: "current", version };
      this.#state.save({ ...now, prepared: version, highest: version });
      return { status: "ready", version, ...counts };
    });
  }

  /** Nothing older is ever fetched, and nothing twice. */
  #isNews(version: string, { highest, prepared, confirmed }: BundleState): boolean {
    const known = [this.#options.factoryVersion, highest, prepared, confirmed];
    return known.every((other) => other === undefined || compareVersions(version, other) > 0);
  }
}

/** Which of a hundred parts of all computers this one belongs to. */
export const bucketOf = (device: string): number =>
  Number.parseInt(sha256(device).slice(0, 8), 16) % 100;
