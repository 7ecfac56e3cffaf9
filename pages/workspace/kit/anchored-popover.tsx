import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { isRightToLeft } from "./direction.ts";
import { placeAtAnchor } from "./menus/menu-placement.ts";
import { useOverlayLayer } from "./overlay-layers.ts";

type Box = RefObject<HTMLElement | null>;

interface AnchoredPopoverProps {
  /** The button that opens it. */
  trigger: Box;
  label: string;
  className: string;
  /** With true the focus goes back to the trigger. */
  close: (givesFocusBack: boolean) => void;
  children: ReactNode;
}

/** A small window of a button, above everything else, for as long as one works in it. */
export function AnchoredPopover(props: AnchoredPopoverProps) {
  const { trigger, label, className, close, children } = props;
  const box = useRef<HTMLDialogElement>(null);
  usePlace(box, trigger);
  useOutside(box, trigger, () => close(false));
  useOverlayLayer(true, 41, () => close(true));
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape closes it, wherever one is
    <dialog
      ref={box}
      id="popover"
      popover="manual"
      className={className}
      aria-label={label}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
        event.preventDefault();
        event.stopPropagation();
        close(true);
      }}
    >
      {children}
    </dialog>
  );
}

/** What changes in it may need another place. */
function usePlace(box: Box, trigger: Box): void {
  useLayoutEffect(() => {
    const element = box.current;
    const anchor = trigger.current;
    if (!element || !anchor) return;
    const isOpen = element.matches(":popover-open");
    if (!isOpen) element.showPopover();
    const { clientWidth: width, clientHeight: height } = document.documentElement;
    const menu = { width: element.offsetWidth, height: element.offsetHeight };
    const anchoring = { above: false, end: isRightToLeft(anchor) };
    const toPlace = { window: { width, height }, menu };
    const { left, top } = placeAtAnchor(anchor.getBoundingClientRect(), anchoring, toPlace);
    Object.assign(element.style, { left: `${left}px`, top: `${top}px` });
    if (!isOpen) element.querySelector<HTMLElement>("input")?.focus({ preventScroll: true });
  });
}

function useOutside(box: Box, trigger: Box, close: () => void): void {
  const latest = useRef(close);
  useLayoutEffect(() => {
    latest.current = close;
  });
  useEffect(() => {
    const leave = () => latest.current();
    const onPress = ({ target }: PointerEvent) => {
      const isInside = [box, trigger].some(
        ({ current }) => target instanceof Node && current?.contains(target),
      );
      if (!isInside) leave();
    };
    // It would stay behind when its button moves away.
    const onScroll = ({ target }: Event) => {
      if (target instanceof Node && target.contains(trigger.current)) leave();
    };
    window.addEventListener("pointerdown", onPress, true);
    window.addEventListener("scroll", onScroll, true);
    window.addEventListener("resize", leave);
    window.addEventListener("blur", leave);
    return () => {
      window.removeEventListener("pointerdown", onPress, true);
      window.removeEventListener("scroll", onScroll, true);
      window.removeEventListener("resize", leave);
      window.removeEventListener("blur", leave);
    };
  }, [box, trigger]);
}
