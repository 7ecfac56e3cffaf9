const placeholders = new Set(["New chat", "Untitled chat"]);

/** The title of a chat that has none yet. */
export const isPlaceholderTitle = (title: string | null | undefined): boolean =>
  !title || placeholders.has(title);

/** The title of the window: what it shows, and the name of the product. */
export function windowTitleFor(title: string, product = "Zundra"): string {
  const name = product.trim() || "Zundra";
  const shown = title.replace(/\s+/g, " ").trim();
  return isPlaceholderTitle(shown) || shown === name ? name : `${shown} - ${name}`;
}
