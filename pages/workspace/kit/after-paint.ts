/** Calls back when the page has been painted as it stands now; the returned function prevents it. */
export function afterPaint(callback: () => void): () => void {
  let later: ReturnType<typeof setTimeout> | undefined;
  const frame = requestAnimationFrame(() => {
    later = setTimeout(callback);
  });
  return () => {
    cancelAnimationFrame(frame);
    clearTimeout(later);
  };
}
