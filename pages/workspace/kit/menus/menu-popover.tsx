import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { MouseEvent, RefObject } from "react";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { EffortSlider } from "./effort-slider.tsx";
import { Icon } from "../icons/icon.tsx";
import { menuErrorText } from "./menu-error-text.ts";
import { MenuFlyout } from "./menu-flyout.tsx";
import { afterChoice, firstStop, focusQuietly, moveFocus } from "./menu-focus.ts";
import { rowsOf, sliderOf } from "./menu-items.ts";
import type { MenuItem, Submenu } from "./menu-items.ts";
import { onMenuKey } from "./menu-keys.ts";
import { isSwitcher, menuLook } from "./menu-look.ts";
import { StatusDot } from "./menu-row-views.tsx";
import { MenuRows } from "./menu-rows.tsx";
import type { OpenMenu } from "./menu-state.ts";
import { flyoutsFit, useFlyout } from "./use-flyout.ts";
import { useMenuClosing } from "./use-menu-closing.ts";
import { currentItem, useMenuPath } from "./use-menu-path.ts";
import { useMenuPlacement } from "./use-menu-placement.ts";
import "./menu.css";

function BackRow({ submenu, onBack }: { submenu: Submenu; onBack: () => void }) {
  return (
    <>
      <button type="button" className="menu-item" role="menuitem" onClick={onBack}>
        <Icon name="chevronLeft" />
        <span className="menu-text">
          <span className="menu-label">{submenu.title}</span>
        </span>
        {submenu.status && <StatusDot status={submenu.status} label={submenu.statusLabel} />}
      </button>
      <hr className="menu-separator" />
    </>
  );
}

/** Draws the menu again at every change of the workspace: its rows may tell something else then. */
const useEveryChange = () => useWorkspaceValue((snapshot) => snapshot);

/** The anchor tells that its menu is open. */
function useExpanded(anchor: HTMLElement) {
  useEffect(() => {
    anchor.setAttribute("aria-expanded", "true");
    return () => anchor.setAttribute("aria-expanded", "false");
  }, [anchor]);
}

/** What gets the focus back: the anchor, or what had it when a context menu was asked for. */
function openerOf({ anchor, point }: OpenMenu): Element {
  const { activeElement, body } = document;
  const isElsewhere = !activeElement || activeElement === body || activeElement.closest(".popover");
  return point && !isElsewhere ? activeElement : anchor;
}

/**
 * Gives every new list the focus once, and again when the row that had it is gone. Whatever closes
 * the menu, the focus goes back to where it came from.
 */
function useMenuFocus(box: RefObject<HTMLElement | null>, list: unknown, opener: Element) {
  const focused = useRef<unknown>(undefined);
  useLayoutEffect(() => {
    if (focused.current === list && document.activeElement !== document.body) return;
    focused.current = list;
    // Where nothing can be chosen, the menu itself hears the keys.
    if (box.current) moveFocus(firstStop(box.current) ?? box.current);
  });
  useLayoutEffect(
    () => () => {
      if (document.activeElement?.closest(".popover")) focusQuietly(opener);
    },
    [opener],
  );
}

/** Runs an item's action; its failure becomes a notice. */
function useAction() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const showError = (failure: unknown) => store.setNotice(menuErrorText(failure, t), true);
  const run = async (action: MenuItem["action"]) => {
    try {
      await action?.();
    } catch (failure) {
      showError(failure);
    }
  };
  return { run, showError };
}

/** The menu that is open, with the submenu beside it. */
export function MenuPopover({ menu, close }: { menu: OpenMenu; close: () => void }) {
  const { anchor, items } = menu;
  const [opener] = useState(() => openerOf(menu));
  const box = useRef<HTMLDivElement>(null);
  const { rows, submenu, path, enter, goBack } = useMenuPath(items);
  const flyout = useFlyout();
  useEveryChange();
  const { run, showError } = useAction();
  useMenuPlacement(box, menu, close);
  useMenuClosing(anchor, close);
  useExpanded(anchor);
  useMenuFocus(box, path, opener);

  const closeFlyout = () => {
    flyout.close();
    focusQuietly(flyout.opened?.trigger);
  };

  const choose = (item: MenuItem, event: MouseEvent<HTMLElement>, inFlyout = false) => {
    const byPointer = event.detail > 0;
    if (item.submenu) {
      if (flyoutsFit() && !inFlyout) flyout.open(item, event.currentTarget, !byPointer);
      else {
        flyout.close();
        enter(item);
      }
      return;
    }
    if (!item.keepOpen) {
      // After a click in the sidebar the focus would only leave a mark on the row.
      if (byPointer && anchor.closest(".chat-row, .project-heading")) event.currentTarget.blur();
      else focusQuietly(afterChoice(opener));
      close();
    }
    void run(item.action);
  };

  const slider = sliderOf(rows);

  const leave = () => {
    focusQuietly(opener);
    close();
  };

  const escape = () => {
    if (flyout.opened) closeFlyout();
    else if (submenu) goBack();
    else close();
  };

  // A menu holds nothing but items; around other controls, the items are menus of their own.
  const isPlain = !slider && !rows.some((row) => "segmented" in row);
  const openItem = flyout.opened && currentItem(rows, flyout.opened.item);
  const name = anchor.ariaLabel ?? anchor.textContent.trim();

  return (
    <section aria-label={name}>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- it has one of two roles */}
      <div
        ref={box}
        id="popover"
        className={`popover ${menuLook(anchor, rowsOf(items))}`.trimEnd()}
        role={isPlain ? "menu" : "group"}
        aria-label={submenu?.title ?? name}
        tabIndex={-1}
        onKeyDown={(event) =>
          onMenuKey(event, {
            hasSlider: slider !== undefined,
            goBack: submenu && goBack,
            escape,
            leave,
          })
        }
        {...flyout.pointer}
      >
        {submenu && <BackRow submenu={submenu} onBack={goBack} />}
        <MenuRows
          rows={rows}
          openItem={openItem}
          inSwitcher={isSwitcher(anchor)}
          groupRole={isPlain ? "group" : "menu"}
          slider={
            slider && (
              <EffortSlider slider={slider} anchor={anchor} close={close} onError={showError} />
            )
          }
          onChoose={choose}
          onEnter={flyout.enterItem}
        />
      </div>
      {flyout.opened && openItem?.submenu && (
        <MenuFlyout
          submenu={openItem.submenu}
          opened={flyout.opened}
          flyout={flyout}
          menuBox={box}
          inSwitcher={isSwitcher(anchor)}
          onChoose={(item, event) => choose(item, event, true)}
          onBack={closeFlyout}
          onLeave={leave}
        />
      )}
    </section>
  );
}
