/**
 * Keeps `window.open` from opening windows. Runs in every frame's own world, foreign ones included,
 * and gives them nothing: all they can do with the event is to name an address, as any link may.
 */
import { isOwnTarget, windowOpenEvent } from "./window-open.ts";

const openInFrame = window.open;

window.open = function open(address = "about:blank", target = "", features = "") {
  if (isOwnTarget(target)) return openInFrame.call(window, address, target, features);
  const detail = new URL(address, document.baseURI).href;
  document.dispatchEvent(new CustomEvent(windowOpenEvent, { detail }));
  return null;
};
