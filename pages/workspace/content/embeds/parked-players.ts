import { controlEmbedPlayer } from "./player-control.ts";
import type { PlayerControl } from "./player-control.ts";

export interface PlayerFrame {
  /** The address of the player. */
  src: string;
  /** How often it was loaded anew. */
  reloads: number;
  name: string;
  title: string;
  allow: string;
}

export interface PlayerEvents {
  onLoad: () => void;
  onError: () => void;
}

export const frameSandbox =
  "allow-scripts allow-same-origin allow-presentation allow-popups allow-top-navigation-by-user-activation";

/** Moves a frame without loading it again, where the browser can. */
function move(frame: HTMLElement, host: HTMLElement): void {
  const parent = host as HTMLElement & { moveBefore?: (node: Node, child: null) => void };
  if (frame.isConnected && host.isConnected && parent.moveBefore) parent.moveBefore(frame, null);
  else host.append(frame);
}

/** The frame of a player that outlives the card around it. */
export class LivePlayer {
  readonly frame = document.createElement("iframe");
  readonly control: PlayerControl;
  readonly #key: string | undefined;
  #events: PlayerEvents | undefined;
  #shown: PlayerFrame | undefined;
  #isLoaded = false;
  hasFailed = false;

  constructor(key: string | undefined) {
    this.#key = key;
    const { frame } = this;
    frame.className = "official-embed-iframe";
    frame.setAttribute("sandbox", frameSandbox);
    frame.allowFullscreen = true;
    frame.referrerPolicy = "strict-origin-when-cross-origin";
    this.control = controlEmbedPlayer(frame, () => this.#settle());
    frame.addEventListener("load", () => {
      if (!this.#shown) return;
      this.control.connect(this.#shown.src);
      if (!this.isShown) this.control.pause();
      this.#settle();
    });
  }

  get key(): string | undefined {
    return this.#key;
  }

  /** Whether a card shows it at the moment. */
  get isShown(): boolean {
    return this.#events !== undefined;
  }

  get isWorthKeeping(): boolean {
    return this.#shown !== undefined && !this.hasFailed;
  }

  /** Whether it still shows what a card wants that was loaded so often. */
  fits(reloads: number): boolean {
    return !this.hasFailed && (reloads === 0 || this.#shown?.reloads === reloads);
  }

  attach(host: HTMLElement, events: PlayerEvents): void {
    this.#events = events;
    move(this.frame, host);
    if (this.#isLoaded) events.onLoad();
  }

  load(wanted: PlayerFrame): void {
    const { frame } = this;
    frame.title = wanted.title;
    frame.allow = wanted.allow;
    const isSame = this.#shown?.src === wanted.src && this.#shown.reloads === wanted.reloads;
    if (isSame) return;
    frame.name = wanted.name;
    this.#shown = wanted;
    this.#isLoaded = false;
    this.hasFailed = false;
    frame.src = wanted.src;
  }

  park(place: HTMLElement): void {
    this.#events = undefined;
    this.control.pause();
    move(this.frame, place);
  }

  fail(): void {
    this.hasFailed = true;
    this.#isLoaded = false;
    this.#events?.onError();
  }

  dispose(): void {
    this.#events = undefined;
    this.control.dispose();
    this.frame.remove();
  }

  #settle(): void {
    if (this.hasFailed || this.#isLoaded) return;
    this.#isLoaded = true;
    this.#events?.onLoad();
  }
}

/** So many players that no card shows are kept as they are. */
const mostParked = 8;

/** Players that were shown a moment ago: an answer that is drawn anew gets them back as they were. */
export class ParkedPlayers {
  readonly #place = document.createElement("div");
  /** The longest unused first. */
  readonly #players = new Map<string, LivePlayer>();

  constructor() {
    this.#place.inert = true;
    this.#place.hidden = true;
    this.#place.dataset.retainedMedia = "";
    document.body.append(this.#place);
  }

  take(key: string | undefined, reloads: number): LivePlayer {
    const known = key === undefined ? undefined : this.#players.get(key);
    if (known && !known.isShown) {
      this.#players.delete(known.key ?? "");
      if (known.fits(reloads)) return this.#keep(known);
      known.dispose();
    }
    return this.#keep(new LivePlayer(known?.isShown ? undefined : key));
  }

  release(player: LivePlayer): void {
    const { key } = player;
    if (key === undefined || this.#players.get(key) !== player || !player.isWorthKeeping) {
      if (key !== undefined && this.#players.get(key) === player) this.#players.delete(key);
      player.dispose();
      return;
    }
    player.park(this.#place);
    const parked = [...this.#players.values()].filter(({ isShown }) => !isShown);
    for (const old of parked.slice(0, -mostParked)) {
      this.#players.delete(old.key ?? "");
      old.dispose();
    }
  }

  /** The frame of that name couldn't load. */
  fail(name: string): void {
    for (const [key, player] of this.#players) {
      if (player.frame.name !== name) continue;
      player.fail();
      if (player.isShown) continue;
      this.#players.delete(key);
      player.dispose();
    }
  }

  dispose(): void {
    for (const player of this.#players.values()) player.dispose();
    this.#players.clear();
    this.#place.remove();
  }

  #keep(player: LivePlayer): LivePlayer {
    if (player.key !== undefined) this.#players.set(player.key, player);
    return player;
  }
}

/** Where a player stands in a conversation, so that it is known again there. */
export function embedMediaKey(host: Element, chatId: string, source: string): string | undefined {
  const prose = host.closest<HTMLElement>(".assistant-prose");
  const turn = prose?.closest<HTMLElement>("article[data-turn]");
  if (!prose || !turn) return undefined;
  const card = host.closest<HTMLElement>(".official-embed-card");
  const message =
    prose.dataset.message ?? [...turn.querySelectorAll(".assistant-prose")].indexOf(prose);
  const alike = [...prose.querySelectorAll<HTMLElement>(".official-embed-card")].filter(
    ({ dataset }) => dataset.mediaKey === card?.dataset.mediaKey,
  );
  const index = card ? alike.indexOf(card) : 0;
  return JSON.stringify([chatId, turn.dataset.turn, message, source, index]);
}
