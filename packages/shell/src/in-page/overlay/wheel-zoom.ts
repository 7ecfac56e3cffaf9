/**
 * Keeps the browser from zooming with Control and the wheel: the menu's zoom doesn't know of it and
 * could not undo it. The listener is there only while Control is down, for it slows scrolling.
 */
export function holdBackWheelZoom(view: Window): void {
  const follow = ({ ctrlKey }: KeyboardEvent) => {
    if (ctrlKey) view.addEventListener("wheel", hold, { passive: false });
    else view.removeEventListener("wheel", hold);
  };
  view.addEventListener("keydown", follow, { capture: true });
  view.addEventListener("keyup", follow, { capture: true });
  view.addEventListener("blur", () => view.removeEventListener("wheel", hold));
}

function hold(event: Event): void {
  event.preventDefault();
}
