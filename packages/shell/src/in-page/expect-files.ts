/** How long a file may take into the page after the last sign of one, in milliseconds. */
const patience = 5000;

/**
 * Says when a file may come in: it is dragged over the page, chosen, or pasted. To tell its path the
 * page must be able to halt, and that slows down every message, so it can do so only then.
 */
export function expectFiles(tell: (expected: boolean) => void): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let expected = false;

  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(expectNone, patience);
  };
  const expectNone = () => {
    // While a chooser is open, another window has the focus. It comes back with the file.
    if (!document.hasFocus()) return;
    expected = false;
    tell(false);
  };
  const expect = () => {
    if (!expected) tell(true);
    expected = true;
    wait();
  };

  const signs = {
    dragenter: (event: DragEvent) => event.dataTransfer?.types.includes("Files"),
    click: (event: MouseEvent) =>
      event.composedPath().some((node) => node instanceof HTMLInputElement && node.type === "file"),
    contextmenu: () => true,
    keydown: ({ key }: KeyboardEvent) => key === "Control" || key === "Meta",
  };
  for (const [type, isSign] of Object.entries(signs)) {
    const listener = (event: Event) => {
      if (isSign(event as DragEvent & KeyboardEvent)) expect();
    };
    window.addEventListener(type, listener, { capture: true });
  }
  window.addEventListener("focus", () => {
    if (expected) wait();
  });
}
