/** Pixels between the question and the lower edge of the chat. */
const margin = 16;

/** The lowest point for a question. Whoever was writing when it came still sees their text. */
function lowerEdge(chat: HTMLElement, composer: Element | null): number {
  const field = composer?.querySelector("textarea");
  return composer && field?.value
    ? composer.getBoundingClientRect().top + margin / 2
    : chat.getBoundingClientRect().bottom;
}

/**
 * Lays a question over the composer of its chat, wherever in the window that is, and lets the
 * conversation move up from under it. For the element that the dialog holds.
 */
export function layOverComposer(element: HTMLElement | null): (() => void) | undefined {
  const overlay = element?.closest<HTMLElement>(".question-overlay");
  const chat = document.getElementById("chatWorkspace");
  const conversation = document.getElementById("conversation");
  if (!element || !overlay || !chat) return undefined;
  const composer = chat.querySelector(".composer-box");

  const place = () => {
    const { left, right } = chat.getBoundingClientRect();
    const bottom = lowerEdge(chat, composer);
    overlay.style.setProperty("--chat-left", `${left}px`);
    overlay.style.setProperty("--chat-right", `${window.innerWidth - right}px`);
    overlay.style.setProperty("--chat-bottom", `${window.innerHeight - bottom}px`);
    // It may still be rising into its place.
    const top = bottom - margin - element.offsetHeight;
    const covered = conversation ? conversation.getBoundingClientRect().bottom - top : 0;
    chat.style.setProperty("--covered", `${Math.max(0, Math.round(covered) + margin)}px`);
  };
  place();
  const observer = new ResizeObserver(place);
  for (const observed of [element, chat, composer]) if (observed) observer.observe(observed);
  composer?.addEventListener("input", place);

  // What the question is about can still be read.
  const scroll = (event: WheelEvent) => {
    const isInside = event.target instanceof Node && element.contains(event.target);
    if (!isInside) conversation?.scrollBy({ top: event.deltaY });
  };
  overlay.addEventListener("wheel", scroll, { passive: true });
  return () => {
    observer.disconnect();
    composer?.removeEventListener("input", place);
    overlay.removeEventListener("wheel", scroll);
    chat.style.removeProperty("--covered");
  };
}
