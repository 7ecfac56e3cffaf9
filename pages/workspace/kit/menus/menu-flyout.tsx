import { useLayoutEffect, useRef } from "react";
import type { MouseEvent, RefObject } from "react";
import { firstChoice, moveFocus } from "./menu-focus.ts";
import { rowsOf } from "./menu-items.ts";
import type { MenuItem, Submenu } from "./menu-items.ts";
import { onMenuKey } from "./menu-keys.ts";
import { MenuRows } from "./menu-rows.tsx";
import type { OpenFlyout, useFlyout } from "./use-flyout.ts";
import { useFlyoutPlacement } from "./use-menu-placement.ts";

interface MenuFlyoutProps {
  submenu: Submenu;
  opened: OpenFlyout;
  flyout: ReturnType<typeof useFlyout>;
  menuBox: RefObject<HTMLElement | null>;
  inSwitcher: boolean;
  onChoose: (item: MenuItem, event: MouseEvent<HTMLElement>) => void;
  /** Back to the item that it belongs to. */
  onBack: () => void;
  onLeave: () => void;
}

/** A submenu beside its menu. */
export function MenuFlyout({
  submenu,
  opened,
  flyout,
  menuBox,
  inSwitcher,
  onChoose,
  onBack,
  onLeave,
}: MenuFlyoutProps) {
  const box = useRef<HTMLDivElement>(null);
  useFlyoutPlacement(box, menuBox, opened.trigger, flyout);

  useLayoutEffect(() => {
    if (opened.byKeyboard && box.current) moveFocus(firstChoice(box.current) ?? box.current);
  }, [opened]);

  return (
    <div
      ref={box}
      className="popover flyout"
      role="menu"
      aria-label={submenu.title}
      tabIndex={-1}
      onKeyDown={(event) => onMenuKey(event, { goBack: onBack, escape: onBack, leave: onLeave })}
      {...flyout.pointer}
    >
      <MenuRows
        rows={rowsOf(submenu.items)}
        inSwitcher={inSwitcher}
        groupRole="group"
        onChoose={onChoose}
        onEnter={flyout.enterSubitem}
      />
    </div>
  );
}
