import { useState } from "react";
import { isItem, rowsOf } from "./menu-items.ts";
import type { MenuItem, MenuItems, MenuRow, Submenu } from "./menu-items.ts";

/** An item as the list has it now; as it was, where the list doesn't have it. */
export const currentItem = (rows: readonly MenuRow[], item: MenuItem): MenuItem =>
  (item.id !== undefined && rows.filter(isItem).find(({ id }) => id === item.id)) || item;

/** The rows to show: the menu's own, or those of the submenu that has taken their place. */
export function useMenuPath(items: MenuItems) {
  const [path, setPath] = useState<readonly MenuItem[]>([]);
  let rows = rowsOf(items);
  let submenu: Submenu | undefined;
  for (const item of path) {
    submenu = currentItem(rows, item).submenu;
    rows = submenu ? rowsOf(submenu.items) : [];
  }
  return {
    rows,
    submenu,
    path,
    enter: (item: MenuItem) => setPath([...path, item]),
    goBack: () => setPath(path.slice(0, -1)),
  };
}
