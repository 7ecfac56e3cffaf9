import { checkUpstreamReleases } from "@zundra/gateway/upstream-releases";
import type { UiUpdateStatus } from "@zundra/protocol/records/updates";
import { type Clock, systemClock } from "@zundra/system/clock";
import { inBackground } from "../in-background.ts";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import type { WindowMaker } from "../windows/create-window.ts";
import type { PageBundleManager } from "../workbench/updates/page-bundles/page-bundle-manager.ts";
import type { HandlersOf } from "./handlers.ts";

export interface PageUpdatesOptions {
  windows: OpenWindows;
  maker: Pick<WindowMaker, "openBundle">;
  /** Nothing where no newer pages can come. */
  bundles:
    | Pick<PageBundleManager, "activatePrepared" | "check" | "onRolledBack" | "prepared" | "stop">
    | undefined;
  /** Something is at work that newer pages or a restart would disturb. */
  isBusy: () => boolean;
  isAutomatic: () => boolean;
  /** Pages have heard whether updates must wait. */
  told?: () => void;
  clock?: Clock;
}

const intervalMs = 4 * 3_600_000;

/** Looks for newer pages from time to time, and shows them when a page asks for it and nothing is at work. */
export class PageUpdates {
  readonly #options: PageUpdatesOptions;
  readonly #busyWindows = new Set<OpenWindow>();
  #problem: UiUpdateStatus["error"] = null;
  #endWait = () => {};

  constructor(options: PageUpdatesOptions) {
    this.#options = options;
    const { windows, bundles } = options;
    windows.onClosed((window) => this.#busyWindows.delete(window));
    bundles?.onRolledBack(() => {
      this.#problem = "rollback";
      this.#tell();
    });
  }

  /** The first look, and all later ones. */
  readonly start = (): void => {
    const { bundles, isAutomatic, clock = systemClock } = this.#options;
    if (!bundles) return;
    this.#endWait();
    this.#endWait = clock.after(intervalMs, this.start);
    if (isAutomatic()) inBackground(this.#check());
  };

  readonly stop = (): void => {
    this.#endWait();
    this.#options.bundles?.stop();
  };

  /** A restart or newer pages have to wait. */
  readonly isBusy = (): boolean => this.#busyWindows.size > 0 || this.#options.isBusy();

  readonly operations: HandlersOf<"uiUpdates" | "updates"> = {
    "zundra:ui-status": () => this.#status(),
    "zundra:ui-check": async () => {
      await this.#check(true);
      return this.#status();
    },
    "zundra:ui-activate": async () => {
      const { bundles, maker } = this.#options;
      const bundle = await bundles?.activatePrepared(this.isBusy);
      if (bundle) maker.openBundle(bundle);
      this.#tell();
      return bundle !== undefined;
    },
    "zundra:ui-activity": ({ window }, busy) => {
      if (busy) this.#busyWindows.add(window);
      else this.#busyWindows.delete(window);
      this.#tell();
    },
    "updates:check": () => checkUpstreamReleases(),
  };

  async #check(isAsked = false): Promise<void> {
    try {
      await this.#options.bundles?.check();
      if (isAsked || this.#problem !== "rollback") this.#problem = null;
    } catch (error) {
      console.error("Newer pages could not be fetched:", error);
      this.#problem = "verification";
    }
    this.#tell();
  }

  #tell(): void {
    const { windows, told } = this.#options;
    windows.broadcast("zundra:ui-update", this.#status());
    told?.();
  }

  #status(): UiUpdateStatus {
    const { bundles } = this.#options;
    const status = { prepared: null, blocked: this.isBusy(), available: bundles !== undefined };
    try {
      return { ...status, prepared: bundles?.prepared ?? null, error: this.#problem };
    } catch {
      return { ...status, error: "verification" };
    }
  }
}
