import type { MenuItem, MenuRole, ShellWindow } from "../desktop-shell.ts";
import type { LayerWords } from "../in-page/overlay/labels.ts";
import type { MenuEntry, MenuKey } from "../in-page/overlay/messages.ts";
import { describeKeys, editingRoles, parseAccelerator, roleAccelerator } from "./accelerators.ts";
import type { RoleActions } from "./role-actions.ts";

type Action = (window: ShellWindow | undefined) => void;

/** A menu as the pages get it, and what its items do. */
export interface MenuModel {
  entries: readonly MenuEntry[];
  keys: readonly MenuKey[];
  actions: ReadonlyMap<number, Action>;
}

export interface MenuSurroundings {
  platform: NodeJS.Platform;
  roles: RoleActions;
  /** Gives a number that no menu item had before. */
  nextId: () => number;
}

/** Roles that only name a submenu. */
const titleRoles: ReadonlySet<MenuRole> = new Set<MenuRole>(["window", "help"]);

export function createMenuModel(
  items: readonly MenuItem[],
  { labels }: LayerWords,
  { platform, roles, nextId }: MenuSurroundings,
): MenuModel {
  const keys: MenuKey[] = [];
  const actions = new Map<number, Action>();

  const toEntry = (item: MenuItem): MenuEntry => {
    if (item.type === "separator") return "separator";
    const { role, submenu, click } = item;
    const id = nextId();
    const isSupported = !role || click || titleRoles.has(role) || roles.supports(role);
    const enabled = Boolean(isSupported) && item.enabled !== false;
    const accelerator = item.accelerator ?? (role && roleAccelerator(role, platform));
    const chord = accelerator ? parseAccelerator(accelerator, platform) : undefined;
    if (chord && enabled && !(role && editingRoles.has(role))) keys.push({ ...chord, item: id });
    if (click) actions.set(id, click);
    else if (role) actions.set(id, (window) => void roles.perform(role, window));
    return {
      id,
      label: item.label ?? (role ? labels[role] : ""),
      enabled,
      ...(chord && { keys: describeKeys(chord, labels, platform) }),
      ...(item.checked !== undefined && { checked: item.checked }),
      ...(submenu && { submenu: submenu.map(toEntry) }),
    };
  };

  return { entries: items.map(toEntry), keys, actions };
}
