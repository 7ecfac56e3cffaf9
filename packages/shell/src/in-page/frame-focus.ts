/**
 * What has the focus in a frame. The browser forgets it when a menu above the page takes the focus,
 * and only gives it back to the frame itself.
 */
let focused: HTMLElement | null = null;

/** The user asks for a menu here. */
export function rememberFocus(): void {
  let element = document.activeElement;
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
  focused = element as HTMLElement | null;
}

/** The menu is closed. */
export function returnFocus(): void {
  window.focus();
  if (document.activeElement === document.body) focused?.focus({ preventScroll: true });
}
