import type { ViewBounds, ViewCover } from "@zundra/protocol/records/browser";
import { coveredAreas } from "../../kit/covered-areas.ts";
import type { WorkspaceApi } from "../../store/workspace-api.ts";

interface ViewPlaceOptions {
  api: Pick<NonNullable<WorkspaceApi["browser"]>, "layout" | "snapshot">;
  tabId: string;
  /** Where the page is to be seen. */
  stage: HTMLElement;
  /** Stands for the page below a dialog, which leaves nothing else of it in sight. */
  still: HTMLImageElement;
  onWidth: (width: number) => void;
}

const nowhere: ViewBounds = { x: 0, y: 0, width: 0, height: 0 };

const boundsOf = ({ x, y, width, height }: DOMRect): ViewBounds => ({ x, y, width, height });

const overlap = (a: DOMRect, b: DOMRect) =>
  a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;

const covers = (a: DOMRect, b: DOMRect) =>
  a.left <= b.left && a.top <= b.top && a.right >= b.right && a.bottom >= b.bottom;

/**
 * Keeps a page of the web where its stage is. The page lies below the program's own, which has a hole there: menus and
 * tooltips lie above it because their places are left out of the hole.
 */
export class ViewPlace {
  readonly #options: ViewPlaceOptions;
  readonly #end = new AbortController();
  #isSeen = false;
  #told = "";
  #frame: number | undefined;
  /** Of the page, as it was when something came to lie above all of it. */
  #picture: "none" | "asked" | "there" = "none";
  /** Another one makes what was asked before too late. */
  #phase = 0;

  constructor(options: ViewPlaceOptions) {
    this.#options = options;
    const { signal } = this.#end;
    const resizes = new ResizeObserver(this.look);
    resizes.observe(options.stage);
    const changes = new MutationObserver(this.look);
    changes.observe(document.body, {
      subtree: true,
      childList: true,
      attributeFilter: ["class", "style", "hidden", "open"],
    });
    signal.addEventListener("abort", () => {
      resizes.disconnect();
      changes.disconnect();
    });
    for (const type of ["scroll", "transitionend", "animationend"]) {
      document.addEventListener(type, this.look, { signal, capture: true, passive: true });
    }
    window.addEventListener("resize", this.look, { signal });
    this.look();
  }

  /** Whether there is a page to see. */
  setSeen(isSeen: boolean): void {
    this.#isSeen = isSeen;
    this.look();
  }

  /** Once for all that changes until the window draws again. */
  readonly look = (): void => {
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = undefined;
      this.#layOut();
    });
  };

  stop(): void {
    this.#end.abort();
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#phase += 1;
    this.#dropPicture();
    this.#tell(nowhere, false);
  }

  #layOut(): void {
    const { stage, onWidth } = this.#options;
    const place = stage.getBoundingClientRect();
    onWidth(Math.round(place.width));
    const isSeen = this.#isSeen && place.width > 0 && place.height > 0;
    const above = isSeen ? coveredAreas().filter((area) => overlap(area.place, place)) : [];
    const isHidden = above.some((area) => covers(area.place, place));
    if (isHidden && this.#picture === "none") void this.#takePicture();
    // Until there is a picture of it, the page itself shows around the dialog.
    const covered =
      isHidden && this.#picture === "there"
        ? [{ place, radius: 0 }]
        : above.filter((area) => !covers(area.place, place));
    const areas = covered.map((area) => ({
      ...boundsOf(area.place),
      ...(area.radius && { radius: area.radius }),
    }));
    const radius = Number.parseFloat(getComputedStyle(stage).borderEndEndRadius);
    this.#tell({ ...boundsOf(place), ...(radius > 0 && { radius }) }, isSeen, areas);
    if (!isHidden && this.#picture !== "none") this.#leavePicture();
  }

  #tell(bounds: ViewCover, isVisible: boolean, covered: ViewCover[] = []): void {
    const { api, tabId } = this.#options;
    const told = JSON.stringify([bounds, isVisible, covered]);
    if (told === this.#told) return;
    this.#told = told;
    api.layout?.(tabId, bounds, isVisible, covered);
  }

  async #takePicture(): Promise<void> {
    const { api, tabId, still } = this.#options;
    this.#picture = "asked";
    this.#phase += 1;
    const phase = this.#phase;
    const take = () => api.snapshot?.(tabId).catch(() => null);
    // The main process doesn't wait long, and a busy computer may need longer.
    const picture = (await take()) ?? (await take());
    if (phase !== this.#phase) return;
    if (picture) {
      still.src = picture;
      still.hidden = false;
      // One that can't be drawn leaves the ground of the stage.
      await still.decode().catch(() => undefined);
      if (phase !== this.#phase) return;
    }
    this.#picture = "there";
    this.look();
  }

  /** The picture stays until the page itself is painted. */
  #leavePicture(): void {
    this.#picture = "none";
    this.#phase += 1;
    const phase = this.#phase;
    requestAnimationFrame(() =>
      requestAnimationFrame(() => {
        if (phase === this.#phase) this.#dropPicture();
      }),
    );
  }

  #dropPicture(): void {
    const { still } = this.#options;
    still.hidden = true;
    still.removeAttribute("src");
  }
}
