/**
 * Calls back when the page has been painted as it stands now, and soon where it is hidden, and nothing is painted; the
 * returned function prevents it.
 */
export function afterPaint(callback: () => void): () => void {
  let later: ReturnType<typeof setTimeout> | undefined;
  const leave = () => {
    cancelAnimationFrame(frame);
    document.removeEventListener("visibilitychange", wait);
  };
  const wait = () => {
    leave();
    later = setTimeout(callback);
  };
  const frame = requestAnimationFrame(wait);
  document.addEventListener("visibilitychange", wait);
  if (document.visibilityState === "hidden") wait();
  return () => {
    leave();
    clearTimeout(later);
  };
}
