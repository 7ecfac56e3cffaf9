/** In milliseconds. */
const delays = {
  /** So long scroll events may come from a move of our own. */
  ownMove: 60,
  /** A wheel that has been still for so long has stopped. */
  wheel: 160,
};

/** This near to the end, in pixels, one wants to stay there. */
const nearEnd = 24;

/** What folds, or is being read, and must not slip away when something new comes. */
const held = [
  "details.activity > summary",
  ".steps-summary",
  ".steps-disclosure",
  ".activity-body",
  ".terminal-card",
  ".message-user-actions",
  ".message-user-editor",
].join(", ");

/**
 * Keeps the end of a growing column in view as long as its reader wants that, and lets go at the first
 * move up. `onPlace` hears of every change of the place.
 */
export class ScrollFollower {
  isFollowing = true;
  readonly #box: HTMLElement;
  readonly #onPlace: () => void;
  readonly #observer: ResizeObserver;
  readonly #listeners = new AbortController();
  #last = { top: 0, height: 0, width: 0, room: 0 };
  #wheelDelta = 0;
  #frame: number | undefined;
  #ownMove: ReturnType<typeof setTimeout> | undefined;
  #wheeling: ReturnType<typeof setTimeout> | undefined;
  /** Where the column was before more came in above. */
  #anchor: { top: number; height: number } | undefined;

  constructor(box: HTMLElement, content: HTMLElement, onPlace: () => void) {
    this.#box = box;
    this.#onPlace = onPlace;
    const { signal } = this.#listeners;
    box.addEventListener("wheel", (event) => this.#onWheel(event), { signal, passive: true });
    box.addEventListener("scroll", () => this.#onScroll(), { signal, passive: true });
    box.addEventListener("mousedown", (event) => this.#onPress(event), { signal });
    box.addEventListener(
      "keydown",
      (event) => {
        if (event.key === "Enter" || event.key === " ") this.#onPress(event);
      },
      { signal },
    );
    // Before the player that it seeks scrolls into view.
    box.addEventListener("click", (event) => this.#onClick(event), { signal, capture: true });
    // It is told before the new sizes are painted, so that nobody sees the end slip away.
    this.#observer = new ResizeObserver(() => this.#settle());
    this.#observer.observe(box);
    this.#observer.observe(content);
  }

  /** How much there is below what is seen. */
  get distance(): number {
    const { scrollHeight, scrollTop, clientHeight } = this.#box;
    return scrollHeight - scrollTop - clientHeight;
  }

  /** Something may have another height: the end comes back into view with the next frame. */
  readonly request = (): void => {
    if (this.#frame !== undefined || this.#wheeling !== undefined) return;
    this.#frame = requestAnimationFrame(() => {
      this.#frame = undefined;
      this.#settle();
    });
  };

  /** Shows the end, if that is wanted. */
  pin(): void {
    if (this.isFollowing) this.moveTo(this.#box.scrollHeight);
  }

  /** Another column has taken this one's place. It opens at its end, or else where it begins. */
  restart(isFollowing: boolean): void {
    this.#endWheel();
    this.isFollowing = isFollowing;
    this.#anchor = undefined;
    this.#last.height = 0;
    if (!isFollowing) this.moveTo(0);
  }

  /** Called before more comes in above, so that what one reads stays where it is. */
  holdPlace(): void {
    const { scrollTop: top, scrollHeight: height } = this.#box;
    this.#anchor = { top, height };
    // The browser would do the same a second time.
    this.#box.style.overflowAnchor = "none";
  }

  /** Puts back what `holdPlace` has held; tells whether there was anything. */
  restorePlace(): boolean {
    const anchor = this.#anchor;
    if (!anchor) return false;
    this.#anchor = undefined;
    this.moveTo(anchor.top + this.#box.scrollHeight - anchor.height);
    requestAnimationFrame(() => this.#box.style.removeProperty("overflow-anchor"));
    return true;
  }

  moveTo(position: number): void {
    const { scrollHeight, clientHeight, scrollTop } = this.#box;
    const top = Math.max(0, Math.min(position, scrollHeight - clientHeight));
    if (Math.abs(scrollTop - top) > 1) {
      this.#box.dataset.programmaticScroll = "true";
      this.#box.scrollTop = top;
      clearTimeout(this.#ownMove);
      this.#ownMove = setTimeout(() => this.#endOwnMove(), delays.ownMove);
    }
    this.record();
  }

  record(): void {
    const {
      scrollTop: top,
      scrollHeight: height,
      clientWidth: width,
      clientHeight: room,
    } = this.#box;
    this.#last = { top, height, width, room };
  }

  stop(): void {
    this.#listeners.abort();
    this.#observer.disconnect();
    this.#endWheel();
    this.#endOwnMove();
    this.#dropFrame();
  }

  #settle(): void {
    if (this.#wheeling === undefined && !this.#anchor) this.pin();
  }

  #dropFrame(): void {
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#frame = undefined;
  }

  #endOwnMove(): void {
    clearTimeout(this.#ownMove);
    this.#ownMove = undefined;
    delete this.#box.dataset.programmaticScroll;
  }

  #endWheel(): void {
    clearTimeout(this.#wheeling);
    this.#wheeling = undefined;
    this.#wheelDelta = 0;
  }

  #onWheel({ deltaY }: WheelEvent): void {
    if (deltaY === 0) return;
    this.#dropFrame();
    this.#endWheel();
    this.#endOwnMove();
    this.#wheelDelta = deltaY;
    this.#wheeling = setTimeout(() => {
      this.#endWheel();
      this.request();
    }, delays.wheel);
    // Where there is nothing above, nobody has moved away.
    if (deltaY < 0 && this.#box.scrollTop > 0) this.isFollowing = false;
    else if (this.distance <= nearEnd) this.isFollowing = true;
  }

  #onScroll(): void {
    this.isFollowing = this.#wheelDelta >= 0 && this.#isStillFollowing();
    this.record();
    this.#onPlace();
  }

  #isStillFollowing(): boolean {
    const { scrollTop, scrollHeight, clientWidth, clientHeight } = this.#box;
    const hasShrunk = scrollHeight < this.#last.height && this.distance <= 4;
    // Then the browser scrolls, to keep the first line in its place.
    const isResized = clientWidth !== this.#last.width || clientHeight !== this.#last.room;
    if (this.#ownMove !== undefined || hasShrunk || isResized) return this.isFollowing;
    if (scrollTop < this.#last.top) return false;
    return this.isFollowing || (scrollTop > this.#last.top && this.distance <= nearEnd);
  }

  #onPress({ target }: Event): void {
    if (target instanceof Element && target.closest(held)) this.isFollowing = false;
  }

  #onClick({ target }: MouseEvent): void {
    if (!(target instanceof Element && target.closest(".media-timestamp"))) return;
    this.isFollowing = false;
    this.#dropFrame();
  }
}
