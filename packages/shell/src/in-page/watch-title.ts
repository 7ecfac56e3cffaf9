/** Tells the title of the document, now and whenever it is another. */
export function watchTitle(tell: (title: string) => void): void {
  let told: string | undefined;
  const look = () => {
    const { title } = document;
    if (title === told) return;
    told = title;
    tell(title);
  };
  const watch = () => {
    look();
    const changes = { childList: true, characterData: true, subtree: true };
    if (document.head) new MutationObserver(look).observe(document.head, changes);
  };
  if (document.readyState !== "loading") {
    watch();
    return;
  }
  // A long page has its title before all of it is there.
  const arrival = new MutationObserver(() => {
    if (!document.title) return;
    arrival.disconnect();
    look();
  });
  arrival.observe(document, { childList: true, subtree: true });
  document.addEventListener("DOMContentLoaded", () => {
    arrival.disconnect();
    watch();
  });
}
