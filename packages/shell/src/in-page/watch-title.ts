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
  if (document.readyState === "loading") document.addEventListener("DOMContentLoaded", watch);
  else watch();
}
