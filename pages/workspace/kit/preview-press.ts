/**
 * Presses inside an embedded frame reach this page only as a message. Only the page around a preview is believed: what
 * an agent made in it could close every menu.
 */
export function isPreviewPress({ data, source }: MessageEvent<{ type?: unknown } | null>): boolean {
  if (data?.type !== "zundra:canvas-pointerdown") return false;
  const frames = document.querySelectorAll<HTMLIFrameElement>(".canvas-sandbox-stage > iframe");
  return [...frames].some(({ contentWindow }) => contentWindow === source);
}
