import { isAlone, tell, whenRead } from "./page-around.ts";

function decoded(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

function scrollToFragment(fragment: string): void {
  const name = decoded(fragment);
  if (name === "") {
    scrollTo({ top: 0 });
    return;
  }
  const target = document.getElementById(name) ?? document.getElementsByName(name)[0];
  target?.scrollIntoView();
}

const leadsOutside = /^(?:[a-z][a-z\d+.-]*:|\/\/)/i;

const openWindow = open.bind(window);

/** Asks the program for another page. It follows only what its user has pressed. */
function leadTo(href: string): void {
  const address = leadsOutside.test(href)
    ? href
    : `${location.origin}/?${new URLSearchParams({ link: href })}`;
  openWindow(address, "_blank", "noopener");
}

/** A page in a view of its own stays there: its tab has the name of its file. */
function stay(): void {
  navigation.addEventListener("navigate", (event) => {
    const { destination, navigationType, formData } = event;
    const { origin, pathname, href } = new URL(destination.url);
    const isOurs = !destination.sameDocument && navigationType !== "reload";
    if (!isOurs || !origin.startsWith("http")) return;
    event.preventDefault();
    const isItself = origin === location.origin && pathname === "/";
    if (isItself || formData) return;
    leadTo(origin === location.origin ? href.slice(origin.length + 1) : href);
  });
}

/**
 * A preview doesn't have the address of its file, so whoever shows it finds out where a relative
 * link leads.
 */
export function installHtmlNavigation(id: string, fragment: string): void {
  addEventListener("click", (event) => {
    if (event.defaultPrevented || event.button !== 0 || !(event.target instanceof Element)) return;
    const link = event.target.closest("a[href], area[href]");
    if (!link || link.hasAttribute("download")) return;
    const href = link.getAttribute("href")?.trim() ?? "";
    if (leadsOutside.test(href)) return;
    event.preventDefault();
    if (href === "" || href.startsWith("#")) scrollToFragment(href.slice(1));
    else if (isAlone) leadTo(href);
    else tell({ type: "zundra:html-navigate", id, href });
  });
  if (isAlone) stay();
  if (fragment) whenRead(() => requestAnimationFrame(() => scrollToFragment(fragment)));
}
