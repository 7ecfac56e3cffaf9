import type { TurnTarget } from "../../../store/snapshot.ts";

/** Pixels from the upper edge, or this share of the height where that is less. */
const readingLine = { pixels: 180, share: 0.32 };

/** Those of the open chat. */
const turns = ".turns:not([inert]) > article.turn";

/** The turn that is being read; nothing for the newest. */
export function activeTurnAt(box: HTMLElement, lastTurnId: string | undefined): string | undefined {
  if (box.scrollHeight - box.scrollTop - box.clientHeight <= 28) return undefined;
  const { top } = box.getBoundingClientRect();
  const line = top + Math.min(readingLine.pixels, box.clientHeight * readingLine.share);
  const drawn = [...box.querySelectorAll<HTMLElement>(turns)];
  // From the end: most of them lie above.
  const active = drawn.findLast((turn) => turn.getBoundingClientRect().top <= line) ?? drawn[0];
  const id = active?.dataset.turn;
  return id === lastTurnId ? undefined : id;
}

export const turnElement = (box: HTMLElement, turnId: string): HTMLElement | null =>
  box.querySelector<HTMLElement>(`${turns}[data-turn="${CSS.escape(turnId)}"]`);

/** The part of a turn that is meant. */
export function destinationIn(
  turn: HTMLElement,
  { kind, itemId }: Pick<TurnTarget, "kind" | "itemId">,
): HTMLElement {
  const find = (selector: string) => turn.querySelector<HTMLElement>(selector);
  const failure = kind === "failed" ? find(".turn-error, .turn-status-note") : null;
  const answer =
    kind === "completed" && itemId
      ? find(`.assistant-prose[data-message="${CSS.escape(itemId)}"]`)
      : null;
  return failure ?? answer ?? (kind ? find(".response") : null) ?? turn;
}
