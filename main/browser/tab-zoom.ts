import type { WebView } from "@zundra/shell/views";
import type { Clock } from "@zundra/system/clock";
import {
  type BrowserZooms,
  clampZoom,
  isSameZoom,
  nextZoomFactor,
  round,
} from "./browser-zooms.ts";
import { isolatedWorld } from "./page-scripts.ts";

/** The width that most pages are made for, in pixels. */
const desktopWidth = 1080;

const measureScript = `(() => {
  const { documentElement: root, body } = document;
  const view = Math.max(1, innerWidth || root.clientWidth);
  return [view, Math.max(root.scrollWidth, body?.scrollWidth ?? 0)];
})()`;

export interface ZoomedTab {
  readonly view: WebView;
  readonly address: string;
  /** Changes with every document. */
  readonly navigation: number;
  /** It shows a document that belongs to the user alone. */
  readonly isMeasurable: boolean;
  /** An agent sees its pages as they are. */
  readonly automation: boolean;
  publish(): void;
}

/** How large a tab shows its page, and whether that fits. */
export class TabZoom {
  readonly #tab: ZoomedTab;
  readonly #zooms: BrowserZooms;
  readonly #clock: Clock;
  /** With it a page that is too wide would fit. */
  #fit: number | undefined;
  #cancelCheck = () => {};

  constructor(tab: ZoomedTab, zooms: BrowserZooms, clock: Clock) {
    this.#tab = tab;
    this.#zooms = zooms;
    this.#clock = clock;
  }

  get factor(): number {
    const { zoom } = this.#tab.view;
    return zoom > 0 && Number.isFinite(zoom) ? round(zoom) : 1;
  }

  get overflows(): boolean {
    return this.#fit !== undefined;
  }

  /** Another document is there, perhaps of another host. */
  follow(address: string): void {
    const { view, automation } = this.#tab;
    if (automation) return;
    const zoom = this.#zooms.zoomOf(address);
    if (!isSameZoom(view.zoom, zoom)) view.zoom = zoom;
  }

  forget(): void {
    this.#fit = undefined;
    this.#cancelCheck();
  }

  step(direction: "in" | "out"): void {
    this.set(nextZoomFactor(this.#tab.view.zoom, direction));
  }

  set(zoom: number, checkAfterMs = 200): void {
    const { view, address } = this.#tab;
    view.zoom = clampZoom(zoom);
    this.#zooms.remember(address, view.zoom);
    this.#fit = undefined;
    this.#tab.publish();
    this.check(checkAfterMs);
  }

  async fitWidth(): Promise<void> {
    const fit = this.#fit ?? (await this.#measure());
    if (fit !== undefined && fit < 0.99) this.set(fit, 220);
  }

  /** Shows a page as wide as on a desktop in a panel of that width. */
  fitDesktop(panelWidth: number): void {
    this.set(Math.min(0.95, round(panelWidth / desktopWidth)), 220);
  }

  /** Looks in a moment whether the page is wider than its place. */
  check(delayMs: number): void {
    this.#cancelCheck();
    this.#cancelCheck = this.#clock.after(delayMs, () => void this.#measure());
  }

  stop(): void {
    this.#cancelCheck();
  }

  async #measure(): Promise<number | undefined> {
    const tab = this.#tab;
    if (!tab.isMeasurable) return undefined;
    const { navigation, view } = tab;
    const sizes = await view.run(measureScript, { world: isolatedWorld }).catch(() => undefined);
    if (tab.navigation !== navigation || !tab.isMeasurable || !Array.isArray(sizes))
      return undefined;
    const [width, content] = sizes.map(Number) as [number, number];
    if (!(width >= 120 && content > 0)) return undefined;
    const did = this.overflows;
    this.#fit =
      content > width * 1.08
        ? Math.min(1, clampZoom(round(view.zoom * (width / content) * 0.98)))
        : undefined;
    if (did !== this.overflows) tab.publish();
    return this.#fit;
  }
}
