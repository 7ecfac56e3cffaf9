/**
 * - `offered`: a film waits for a click.
 * - `queued`: anything else waits for its turn to load.
 * - `loading`
 * - `uncovered`: it has loaded, and what stood in for it fades.
 * - `shown`
 * - `failed`
 */
type Step = "offered" | "queued" | "loading" | "uncovered" | "shown" | "failed";

/** A player on its way from its place in a text to something that plays. */
export interface EmbedPlayer {
  step: Step;
  /** It loads when the user wants it, and waits for no turn. */
  isFilm: boolean;
  /** It begins as soon as it has loaded. */
  autoplay: boolean;
  /** The moment that the user wants to see; `count` tells two wishes for one moment apart. */
  seek?: { seconds: number; count: number };
  /** Each of them makes its frame anew. */
  reloads: number;
  /** It has failed before, and was loaded again by itself. */
  hasRetried: boolean;
}

export type PlayerEvent =
  | { type: "start"; autoplay: boolean }
  | { type: "seek"; seconds: number; needsReload: boolean }
  | { type: "retry" }
  | { type: "turn" }
  | { type: "load" }
  | { type: "settle" }
  /** `mayPass`: another try may be worth it. */
  | { type: "fail"; mayPass: boolean };

/** `autoplay`: of a film that was started before; nothing for one that was not. */
export function newPlayer(isFilm: boolean, autoplay: boolean | undefined): EmbedPlayer {
  const step = !isFilm ? "queued" : autoplay === undefined ? "offered" : "loading";
  return { step, isFilm, autoplay: autoplay ?? false, reloads: 0, hasRetried: false };
}

const begin = (player: EmbedPlayer): EmbedPlayer => ({
  ...player,
  step: player.isFilm ? "loading" : "queued",
});
const reload = (player: EmbedPlayer): EmbedPlayer => ({
  ...begin(player),
  reloads: player.reloads + 1,
});

function start(before: EmbedPlayer, wantsAutoplay: boolean): EmbedPlayer {
  const autoplay = before.isFilm && (before.autoplay || wantsAutoplay);
  const player = { ...before, autoplay, hasRetried: false };
  // One that begins by itself has another address.
  const isOther = autoplay !== before.autoplay;
  return isOther || ["offered", "failed"].includes(before.step) ? begin(player) : player;
}

export function nextPlayer(player: EmbedPlayer, event: PlayerEvent): EmbedPlayer {
  const { step } = player;
  switch (event.type) {
    case "start":
      return start(player, event.autoplay);
    case "seek": {
      const seek = { seconds: event.seconds, count: (player.seek?.count ?? 0) + 1 };
      const started = { ...start(player, true), seek };
      return event.needsReload ? reload(started) : started;
    }
    case "retry":
      return reload(start(player, player.autoplay));
    case "turn":
      return step === "queued" ? { ...player, step: "loading" } : player;
    case "load":
      return step === "loading" ? { ...player, step: "uncovered" } : player;
    case "settle":
      return step === "uncovered" ? { ...player, step: "shown" } : player;
    case "fail":
      break;
  }
  return event.mayPass && !player.hasRetried
    ? { ...reload(player), hasRetried: true }
    : { ...player, step: "failed" };
}
