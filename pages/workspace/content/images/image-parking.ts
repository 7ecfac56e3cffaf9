import { cacheLifetime, directImageLifetime } from "../../facts/caches/chat-view-caches.ts";
import type { ChatViewCaches } from "../../facts/caches/chat-view-caches.ts";
import { mostPixels, smallerImage } from "./smaller-image.ts";

/** A picture as a view wants it. */
export interface ImageOptions {
  /** The same for the same content. */
  key: string;
  source: string;
  /** The page can load the address by itself. */
  direct: boolean;
  /** The program can be asked for it when that fails, or takes long. */
  canProxy: boolean;
  /** Gives a data address. */
  load: () => Promise<string>;
  alt: string;
  title?: string | undefined;
  onLoad?: ((image: HTMLImageElement) => void) | undefined;
  onError?: ((error: unknown) => void) | undefined;
}

/** What may wait to be shown again. */
const limits = { count: 64, pixels: 25_165_824, bytes: 33_554_432 };

/** A direct load that takes longer is helped, in milliseconds. */
const patience = 4500;

const unavailable = "Image preview unavailable.";

/** One picture element, which outlives the views that show it. */
export class ShownImage {
  readonly element = document.createElement("img");
  readonly key: string;
  /** The view that shows it; nothing while it waits. */
  options: ImageOptions | undefined;
  isReady = false;
  hasFailed = false;
  expires: number;
  readonly #parking: ImageParking;
  readonly #images: ChatViewCaches["images"];
  #isProxied = false;
  #directFailure: Error | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(parking: ImageParking, images: ChatViewCaches["images"], options: ImageOptions) {
    this.#parking = parking;
    this.#images = images;
    this.options = options;
    this.key = options.key;
    this.expires = Date.now() + (options.direct ? directImageLifetime : cacheLifetime);
    const { element } = this;
    element.referrerPolicy = "no-referrer";
    element.decoding = "async";
    element.dataset.imageState = "loading";
    element.addEventListener("load", () => this.#succeed(options));
    element.addEventListener("error", () => this.#failDirect(options));
    this.#start(options);
  }

  /** What the view says now. */
  describe(options: ImageOptions): void {
    const { alt, title } = options;
    this.options = options;
    this.element.alt = alt;
    if (title) this.element.dataset.tooltip = title;
    else delete this.element.dataset.tooltip;
  }

  get pixels(): number {
    return this.element.naturalWidth * this.element.naturalHeight;
  }

  /** Two for each character of its addresses. */
  get bytes(): number {
    return 2 * (this.key.length + this.element.src.length);
  }

  end(): void {
    clearTimeout(this.#timer);
    this.options = undefined;
    this.element.removeAttribute("src");
    this.element.remove();
  }

  #start(options: ImageOptions): void {
    if (!options.direct) {
      void this.#proxy(options, false);
      return;
    }
    this.element.src = options.source;
    if (options.canProxy) {
      this.#timer = setTimeout(() => void this.#proxy(options, true), patience);
    }
  }

  #succeed(options: ImageOptions): void {
    if (this.element.naturalWidth === 0) return;
    clearTimeout(this.#timer);
    if (this.pixels > mostPixels) {
      void this.#shrink(options);
      return;
    }
    this.isReady = true;
    this.element.dataset.imageState = "ready";
    this.options?.onLoad?.(this.element);
    this.#parking.trim();
  }

  async #shrink({ load }: ImageOptions): Promise<void> {
    const { element } = this;
    try {
      const whole = element.src.startsWith("data:") ? element.src : await load();
      const address = await smallerImage(whole, element);
      if (this.#parking.holds(this)) element.src = address;
    } catch (error) {
      this.#fail(error);
    }
  }

  #failDirect({ canProxy, ...options }: ImageOptions): void {
    clearTimeout(this.#timer);
    const failure = new Error(unavailable);
    const isFirst = !this.#directFailure;
    this.#directFailure = failure;
    if (this.#isProxied && isFirst && canProxy) return;
    if (canProxy && isFirst) void this.#proxy({ canProxy, ...options }, false);
    else this.#fail(failure);
  }

  /** Asks the program; what was only meant as help may fail without harm. */
  async #proxy({ load }: ImageOptions, isHelp: boolean): Promise<void> {
    if (this.#isProxied || this.isReady) return;
    this.#isProxied = true;
    try {
      const address = await this.#images.read(this.key, load, cacheLifetime);
      if (this.#parking.holds(this) && !this.isReady) this.element.src = address;
    } catch (error) {
      this.#isProxied = false;
      if (!isHelp || this.#directFailure) this.#fail(error);
    }
  }

  #fail(error: unknown): void {
    if (!this.#parking.holds(this) || this.isReady) return;
    this.#images.delete(this.key);
    this.hasFailed = true;
    this.element.dataset.imageState = "error";
    this.options?.onError?.(error);
    this.#parking.trim();
  }
}

/**
 * Keeps the pictures of an account that no view shows at the moment. They come back without being
 * loaded and decoded again.
 */
class ImageParking {
  readonly #caches: ChatViewCaches;
  readonly #place = document.createElement("div");
  /** Those that weren't shown for longest first. */
  readonly #entries = new Set<ShownImage>();

  constructor(caches: ChatViewCaches) {
    this.#caches = caches;
    this.#place.dataset.retainedImages = "";
    this.#place.hidden = true;
    this.#place.inert = true;
    document.body.append(this.#place);
    caches.disposeListeners.add(() => this.#end());
  }

  holds(entry: ShownImage): boolean {
    return this.#caches.active && this.#entries.has(entry);
  }

  /** The picture for a view: one that waits, or a new one. */
  take(options: ImageOptions): ShownImage {
    this.trim();
    const waiting = [...this.#entries].find(
      (entry) => entry.key === options.key && !entry.options && !entry.hasFailed,
    );
    if (waiting) {
      waiting.options = options;
      return waiting;
    }
    const entry = new ShownImage(this, this.#caches.images, options);
    this.#entries.add(entry);
    return entry;
  }

  /** The view has gone; the picture may wait. */
  release(entry: ShownImage): void {
    entry.options = undefined;
    if (!this.holds(entry)) {
      entry.end();
      return;
    }
    this.#entries.delete(entry);
    this.#entries.add(entry);
    this.#place.append(entry.element);
    this.trim();
  }

  trim(): void {
    const waiting = [...this.#entries].filter((entry) => !entry.options);
    const sum = (of: (entry: ShownImage) => number) =>
      waiting.reduce((total, entry) => total + of(entry), 0);
    let [count, pixels, bytes] = [
      waiting.length,
      sum((one) => one.pixels),
      sum((one) => one.bytes),
    ];
    for (const entry of waiting) {
      const fits = count <= limits.count && pixels <= limits.pixels && bytes <= limits.bytes;
      if (fits && entry.expires > Date.now() && !entry.hasFailed) continue;
      count -= 1;
      pixels -= entry.pixels;
      bytes -= entry.bytes;
      this.#entries.delete(entry);
      entry.end();
    }
  }

  #end(): void {
    for (const entry of this.#entries) entry.end();
    this.#entries.clear();
    this.#place.remove();
    parkings.delete(this.#caches);
  }
}

const parkings = new WeakMap<ChatViewCaches, ImageParking>();

export function imageParkingOf(caches: ChatViewCaches): ImageParking {
  const parking = parkings.get(caches) ?? new ImageParking(caches);
  parkings.set(caches, parking);
  return parking;
}
