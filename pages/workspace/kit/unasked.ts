/** Milliseconds in which one sees what has appeared. */
const glance = 500;
/** Milliseconds without a key after which nobody is in the middle of a sentence any more. */
const thought = 1500;

const events = ["click", "keydown", "mousedown", "submit"] as const;

/**
 * For an element that appears while somebody is doing something else: what they press in the first
 * moment, or in the sentence that they are writing, was meant for what stood there before.
 */
export function guardUnasked(element: HTMLElement | null, onPause = () => {}): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let lastKey = performance.now();
  let timer: ReturnType<typeof setTimeout>;
  const end = () => {
    clearTimeout(timer);
    listening.abort();
  };
  const wait = (pause: number) => {
    lastKey = performance.now();
    clearTimeout(timer);
    timer = setTimeout(() => {
      end();
      onPause();
    }, pause);
  };

  const stop = (event: Event) => {
    const isKey = event instanceof KeyboardEvent;
    // Whoever goes on with the Tab key or leaves by it may do so.
    if (isKey && event.key === "Tab") return;
    // And whoever has taken the mouse since has stopped writing.
    if (!isKey && performance.now() - lastKey > glance) {
      end();
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  };
  for (const name of events) element?.addEventListener(name, stop, options);
  const onKey = ({ key, target }: KeyboardEvent) => {
    const isElsewhere = key !== "Tab" && !(target instanceof Node && element?.contains(target));
    wait(isElsewhere ? thought : glance);
  };
  document.addEventListener("keydown", onKey, options);
  wait(glance);
  return end;
}
