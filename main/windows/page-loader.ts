import type { PageContents } from "@zundra/shell/desktop-shell";
import type { PageEntry } from "./page-entry.ts";

/** Pages to load in place of those that the program came with. */
export interface PageBundle {
  /** The workspace page's file. */
  path: string;
  /** Only pages that were installed since have one; they are on trial each time they load. */
  version?: string;
  /** The page for an account's cloud workspace, where the bundle has one. */
  assistantPath?: string;
}

/** The trial of one load. */
export interface PageTrial {
  /** The page is there, and has to tell soon that it is drawn. */
  loaded: () => void;
  end: () => void;
}

/** The installed pages, and how they prove themselves. */
export interface PageBundles {
  /** What the windows of this run load. */
  entry(): PageBundle;
  /** When no page reports ready in time, `rolledBack` gets what to load instead. */
  arm(version: string, rolledBack: (bundle: PageBundle) => void): PageTrial;
  ready(version: string): void;
  /** The page's process ended; gives what to load now. */
  crash(version: string): Promise<PageBundle>;
}

export interface PageLoaderOptions {
  contents: PageContents;
  entry: PageEntry;
  /** Whether the window is for an account's cloud workspace. */
  ofAccount: boolean;
  bundles: PageBundles | undefined;
  isQuitting: () => boolean;
}

/** Loads the page of one window: an installed one where there is any, else the program's own. */
export class PageLoader {
  readonly #options: PageLoaderOptions;
  #bundle: PageBundle | undefined;
  #trial: PageTrial | undefined;

  constructor(options: PageLoaderOptions) {
    this.#options = options;
    this.#bundle = this.#firstBundle();
  }

  /** Whether an installed page is loaded, whose trial brings it back or replaces it. */
  get isOnTrial(): boolean {
    return this.#bundle?.version !== undefined;
  }

  load(): void {
    const { contents, entry, bundles, isQuitting } = this.#options;
    if (isQuitting() || contents.isDestroyed()) return;
    this.stop();
    const { path, version } = this.#bundle ?? {};
    if (version !== undefined && bundles) {
      this.#trial = bundles.arm(version, (bundle) => this.open(bundle));
    }
    const loaded =
      entry.kind === "url"
        ? contents.loadAddress(entry.url)
        : contents.loadFile(path ?? entry.path, entry.query);
    // Whoever brings pages back hears of failures from the contents.
    loaded.catch(() => {});
  }

  /** The page has loaded all that it needs to begin. */
  loaded(): void {
    this.#trial?.loaded();
  }

  /** Loads the pages of another bundle. */
  open(bundle: PageBundle): void {
    this.#bundle = this.#usable(bundle);
    this.load();
  }

  /** The page in this file is drawn. Only the page on trial can pass it. */
  ready(file: string | undefined): void {
    const { path, version } = this.#bundle ?? {};
    if (version === undefined || file !== path) return;
    this.stop();
    this.#options.bundles?.ready(version);
  }

  /** The process of a page on trial ended. */
  async crashed(): Promise<void> {
    const version = this.#bundle?.version;
    if (version === undefined || !this.#options.bundles) return;
    this.stop();
    this.open(await this.#options.bundles.crash(version));
  }

  stop(): void {
    this.#trial?.end();
    this.#trial = undefined;
  }

  #firstBundle(): PageBundle | undefined {
    const { entry, bundles } = this.#options;
    if (entry.kind === "url" || !bundles) return undefined;
    try {
      return this.#usable(bundles.entry());
    } catch (error) {
      console.error("The installed pages can't be used:", error);
      return undefined;
    }
  }

  #usable(bundle: PageBundle): PageBundle | undefined {
    if (!this.#options.ofAccount) return bundle;
    const { assistantPath } = bundle;
    return assistantPath === undefined ? undefined : { ...bundle, path: assistantPath };
  }
}
