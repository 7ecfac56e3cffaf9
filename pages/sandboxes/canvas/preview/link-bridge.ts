import { tell, whenRead } from "./preview-options.ts";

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
    else tell({ type: "zundra:html-navigate", id, href });
  });
  if (fragment) whenRead(() => requestAnimationFrame(() => scrollToFragment(fragment)));
}
