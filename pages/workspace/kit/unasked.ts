/** Milliseconds without a key after which nobody is in the middle of something else any more. */
const pause = 500;

const events = ["click", "keydown", "mousedown", "submit"] as const;

function stop(event: Event): void {
  // Whoever goes on with the Tab key or leaves by it may do so.
  if (event instanceof KeyboardEvent && event.key === "Tab") return;
  event.preventDefault();
  event.stopPropagation();
}

/**
 * For an element that appears while somebody is doing something else: what they press in the first
 * moment, or in the sentence that they are writing, was meant for what stood there before.
 */
export function guardUnasked(element: HTMLElement | null, onPause = () => {}): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  for (const name of events) element?.addEventListener(name, stop, options);

  let timer: ReturnType<typeof setTimeout>;
  const end = () => {
    clearTimeout(timer);
    listening.abort();
  };
  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      end();
      onPause();
    }, pause);
  };
  document.addEventListener("keydown", wait, options);
  wait();
  return end;
}
