import { useLayoutEffect, useRef } from "react";

export interface OverlayLayer {
  /** A request to close goes to the highest one first. */
  priority: number;
  close: () => void;
  /** Whether an embedded page below it must give way. */
  blocksPreview: boolean;
}

let layers: readonly OverlayLayer[] = [];

/** Everything that lies above the page at the moment, in the order in which it opened. */
export const openLayers = (): readonly OverlayLayer[] => layers;

/** Tells the page of a layer as long as it is open. */
export function useOverlayLayer(
  open: boolean,
  priority: number,
  close: () => void,
  blocksPreview = true,
): void {
  const latestClose = useRef(close);
  useLayoutEffect(() => {
    latestClose.current = close;
  });
  useLayoutEffect(() => {
    if (!open) return undefined;
    const layer = { priority, close: () => latestClose.current(), blocksPreview };
    layers = [...layers, layer];
    return () => {
      layers = layers.filter((other) => other !== layer);
    };
  }, [open, priority, blocksPreview]);
}
