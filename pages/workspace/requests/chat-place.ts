/** Pixels between the question and the lower edge of the chat. */
const margin = 16;

/**
 * Lays a question over the composer of its chat, wherever in the window that is, and lets the
 * conversation move up from under it. For the element that the dialog holds.
 */
export function layOverComposer(element: HTMLElement | null): (() => void) | undefined {
  const overlay = element?.closest<HTMLElement>(".question-overlay");
  const chat = document.getElementById("chatWorkspace");
  const conversation = document.getElementById("conversation");
  if (!element || !overlay || !chat) return undefined;

  const place = () => {
    const { left, right, bottom } = chat.getBoundingClientRect();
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
  for (const observed of [element, chat]) observer.observe(observed);

  // What the question is about can still be read.
  const scroll = (event: WheelEvent) => {
    const isInside = event.target instanceof Node && element.contains(event.target);
    if (!isInside) conversation?.scrollBy({ top: event.deltaY });
  };
  overlay.addEventListener("wheel", scroll, { passive: true });
  return () => {
    observer.disconnect();
    overlay.removeEventListener("wheel", scroll);
    chat.style.removeProperty("--covered");
  };
}
