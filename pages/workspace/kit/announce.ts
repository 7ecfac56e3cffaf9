/** In milliseconds: a new region is heard only once it is known, and what was said goes again. */
const delay = 100;
const rest = 5000;

let region: HTMLElement | undefined;
let timers: ReturnType<typeof setTimeout>[] = [];

/** Says to those who hear the page what others see. */
export function announce(text: string): void {
  if (!region?.isConnected) {
    region = document.createElement("div");
    region.className = "visually-hidden announcements";
    region.ariaLive = "polite";
    document.body.append(region);
  }
  const own = region;
  timers.forEach(clearTimeout);
  timers = [
    setTimeout(() => (own.textContent = text), delay),
    setTimeout(() => (own.textContent = ""), delay + rest),
  ];
}
