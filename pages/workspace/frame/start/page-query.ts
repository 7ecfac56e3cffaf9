/** What the page's address asks for. An empty value counts as none. */
export function pageQuery(name: "theme" | "module" | "chat" | "billing"): string | undefined {
  return new URLSearchParams(location.search).get(name) || undefined;
}
